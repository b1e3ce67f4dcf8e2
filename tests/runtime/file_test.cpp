/*
 * Checks files on a real disk: replacing, reading, making directories, opening and locking. Each
 * test works in a directory of its own, which is removed afterwards. Lost pages are simulated by a
 * function in this program that stands in for the library's sync_file_range and fails when a
 * counter reaches zero.
 */
#include "runtime/file.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <sys/syscall.h>

// A disk that loses one of the pages that it was given. The system tells whoever waits for it first, and only them.
static int until_a_page_is_lost = -1;
// The counter is compared before it is lowered, so 20 lets twenty calls pass and fails the next
// with EIO. From -1 it only moves further from zero. Other calls go to the kernel by number, since
// calling the function by name would end up here again.
extern "C" int sync_file_range(int file, off64_t from, off64_t n, unsigned how) {
    if (until_a_page_is_lost-- == 0) return errno = EIO, -1;
    return int(syscall(SYS_sync_file_range, file, from, n, how));
}

namespace {

struct file : testing::Test {
    // The process number keeps test processes that run at once out of each other's files.
    std::string dir = testing::TempDir() + "vorlen_file_" + std::to_string(getpid()) + "/";
    void SetUp() override { ASSERT_EQ(tal_mkdir(dir.c_str()), TAL_OK); }
    void TearDown() override { std::filesystem::remove_all(dir); }
    std::string at(const char* name) const { return dir + name; }
};

TEST_F(file, a_replaced_file_has_the_new_content_and_its_old_permissions) {
    std::string content;
    ASSERT_EQ(tal_file_replace(at("a").c_str(), "first"), TAL_OK);
    // The mode is changed before the second replacement, which goes through the link. So the mode
    // must be taken over from the old file, and the link must stay a link while its target gets
    // the content.
    chmod(at("a").c_str(), 0600);
    std::filesystem::create_symlink("a", at("link"));
    ASSERT_EQ(tal_file_replace(at("link").c_str(), std::string(100'000, 'x')), TAL_OK);
    ASSERT_EQ(tal_file_read(at("a").c_str(), content), TAL_OK);
    EXPECT_EQ(content, std::string(100'000, 'x'));
    EXPECT_TRUE(std::filesystem::is_symlink(at("link")));
    struct stat about;
    ASSERT_EQ(stat(at("a").c_str(), &about), 0);
    EXPECT_EQ(about.st_mode & 0777, 0600u);
    // The two are "a" and "link"; a leftover temporary file would be a third.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir), {}), 2) << "nothing is left beside it";
    EXPECT_EQ(tal_file_replace(at("missing/b").c_str(), "x"), TAL_ERR_IO);
    EXPECT_EQ(tal_file_rename(at("a").c_str(), nullptr), TAL_ERR_IO);
}

TEST_F(file, a_lost_page_leaves_the_old_content) {
    std::string content;
    // It must be large enough for the writing to reach the 46th call.
    const std::string many(100 << 20, 'x');
    ASSERT_EQ(tal_file_replace(at("a").c_str(), "first"), TAL_OK);
    for (const int calls : {0, 20, 45}) { // while it is written, and while the rest is waited for
        until_a_page_is_lost = calls;
        EXPECT_EQ(tal_file_replace(at("a").c_str(), many), TAL_ERR_IO) << calls;
        // Only the failing call takes the counter below zero, so this shows that the error came
        // from the lost page and not from something earlier.
        EXPECT_LT(until_a_page_is_lost, 0);
        ASSERT_EQ(tal_file_read(at("a").c_str(), content), TAL_OK);
        EXPECT_EQ(content, "first");
    }
}

TEST_F(file, directories_are_made_with_their_parents) {
    EXPECT_EQ(tal_mkdir_p(at("x/y/z//").c_str()), TAL_OK);
    EXPECT_EQ(tal_mkdir_p(at("x/y/z").c_str()), TAL_OK);
    EXPECT_TRUE(std::filesystem::is_directory(at("x/y/z")));
    // A plain file in the way is an error, both as the directory itself and as a parent, whereas
    // an existing directory is fine.
    ASSERT_EQ(tal_file_replace(at("plain").c_str(), ""), TAL_OK);
    EXPECT_EQ(tal_mkdir_p(at("plain").c_str()), TAL_ERR_IO);
    EXPECT_EQ(tal_mkdir_p(at("plain/below").c_str()), TAL_ERR_IO);
    EXPECT_EQ(tal_mkdir_p(""), TAL_ERR_IO);
}

TEST_F(file, opening_and_locking) {
    EXPECT_FALSE(tal_file_open(at("none").c_str(), TAL_FILE_READ));
    EXPECT_EQ(errno, ENOENT);
    tal_file one = tal_file_open(at("lock").c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_CREATE);
    tal_file two = tal_file_open(at("lock").c_str(), TAL_FILE_READ);
    ASSERT_TRUE(one && two);
    EXPECT_EQ(tal_file_lock_sh(one), TAL_OK);
    EXPECT_EQ(tal_file_lock_sh(two), TAL_OK);
    EXPECT_EQ(tal_file_unlock(one), TAL_OK);
    // "two" still holds its shared lock and turns it into an exclusive one, which needs "one" to
    // have let go. Being open only for reading does not prevent it.
    EXPECT_EQ(tal_file_lock_ex(two), TAL_OK);
    EXPECT_EQ(tal_file_lock_ex(tal_file()), TAL_ERR_IO);
    EXPECT_EQ(tal_file_sync(tal_file()), TAL_ERR_IO);
    // Unlocking no file succeeds, unlike locking or syncing it.
    EXPECT_EQ(tal_file_unlock(tal_file()), TAL_OK);
}

} // namespace
