# What ./run and ./test share. They set $root first.

have_header() { echo "#include <$1>" | g++ -std=c++20 -E -x c++ - >/dev/null 2>&1; }

is_installed() {
    case $1 in
        ninja-build) command -v ninja >/dev/null ;;
        libgtest-dev) have_header gtest/gtest.h ;;
        sg3-utils) command -v sg_ses >/dev/null ;;
        *) command -v "$1" >/dev/null ;;
    esac
}

# Installs those of the named Debian packages that are missing, or says what to install and fails.
need() {
    local package missing=() sudo=()
    for package in "$@"; do
        is_installed "$package" || missing+=("$package")
    done
    [ ${#missing[@]} -eq 0 ] && return

    [ "$(id -u)" -eq 0 ] || sudo=(sudo)
    echo "Installing ${missing[*]} ..." >&2
    if command -v apt-get >/dev/null && "${sudo[@]}" apt-get update -qq >&2 &&
        "${sudo[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq "${missing[@]}" >&2 </dev/null; then
        return
    fi
    echo "error: these are missing and could not be installed: ${missing[*]}" >&2
    echo "On Debian, as root: apt-get install ${missing[*]}" >&2
    exit 1
}

# build PRESET [TARGET]...: says nothing when there is nothing to do, and writes only to standard error.
build() {
    local folder=$root/build/$1 log
    mkdir -p "$folder"
    (
        flock 9
        # A build that was configured without GoogleTest has no tests, and doesn't notice when that is installed. CI
        # wants warnings to be errors, which they stay in this folder.
        if [ -n "${CI:-}" ] || [ ! -f "$folder/build.ninja" ] ||
            { [ ! -f "$folder/CTestTestfile.cmake" ] && is_installed libgtest-dev; }; then
            echo "Building into build/$1 ..." >&2
            log=$(cmake -S "$root" --preset "$1" 2>&1) || { echo "$log" >&2; exit 1; }
        fi
        # Under its usual name ninja would check build.ninja first, and a dry run ends there.
        if [ -t 2 ] && ! ninja -C "$folder" -f "$folder/build.ninja" -n "${@:2}" 2>&1 | grep -q 'no work to do'; then
            ninja -C "$folder" "${@:2}" >&2
        else
            log=$(ninja -C "$folder" "${@:2}" 2>&1) || { echo "$log" >&2; exit 1; }
        fi
    ) 9>"$folder/.lock" </dev/null
}
