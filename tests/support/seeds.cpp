#include "tests/support/seeds.h"

#include <cerrno>
#include <cstdlib>
#include <gtest/gtest.h>
#include <numeric>
#include <sys/wait.h>
#include <unistd.h>

// A sanitizer's report ends in abort(), so that the rig can add the seed and the end of the kernel log.
extern "C" const char *__asan_default_options()
{
    return "abort_on_error=1";
}

extern "C" const char *__ubsan_default_options()
{
    return "abort_on_error=1:print_stacktrace=1";
}

namespace tarvo::test {

std::vector<u64> seeds(unsigned count)
{
    if (const char *only = getenv("TARVO_SEED"))
        return {strtoull(only, nullptr, 0)};

    const char *factor = getenv("TARVO_SEEDS");
    std::vector<u64> all(count * std::max(factor ? atoi(factor) : 1, 1));
    std::iota(all.begin(), all.end(), 1);
    return all;
}

std::vector<u64> share_of_seeds(unsigned size, unsigned share, unsigned shares)
{
    const std::vector<u64> all = seeds(size * shares);
    if (all.size() == 1)
        return all;

    // In a row, because what a run does depends on its seed's remainders too.
    const auto first = all.begin() + share * all.size() / shares;
    return {first, first + all.size() / shares};
}

scheduler_mode default_mode()
{
    return getenv("TARVO_REAL") ? scheduler_mode::real : scheduler_mode::simulated;
}

std::string command_to_repeat(u64 seed)
{
    const testing::TestInfo *test = testing::UnitTest::GetInstance()->current_test_info();
    return "TARVO_SEED=" + std::to_string(seed) + " " + program_invocation_name + " --gtest_filter='" +
           test->test_suite_name() + "." + test->name() + "'";
}

void in_own_process(const std::function<void()> &body)
{
    fflush(nullptr);
    const pid_t child = fork();
    ASSERT_GE(child, 0);
    if (child == 0) {
        const testing::TestResult &result = *testing::UnitTest::GetInstance()->current_test_info()->result();
        const int inherited = result.total_part_count();
        try {
            body();
        } catch (const std::exception &problem) {
            ADD_FAILURE() << "exception: " << problem.what();
        }
        fflush(nullptr);
        _exit(result.Failed() && result.total_part_count() > inherited);
    }

    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0) << "the test's own process failed";
}

}  // namespace tarvo::test
