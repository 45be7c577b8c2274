// What every record of the product does, shown on the core types.

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "torvix/zyr/core_field_options.pb.h"
#include "torvix/zyr/core_types.pb.h"
#include "torvix/zyr/messaging/appinit/mpa.pb.h"

namespace torvix::zyr {
namespace {

TEST(Records, KeepWhatTheirSchemaDoesNotKnow) {
  // Field 99, and a value of error_code that the enum doesn't declare.
  std::string const bytes("\x08\x07\x98\x06\x05", 5);
  RpcStatusMsg status;
  ASSERT_TRUE(status.ParseFromString(bytes));
  // In proto2 an enum value that isn't declared is kept among the unknown fields. The field
  // therefore counts as unset, yet its bytes are written again.
  EXPECT_FALSE(status.has_error_code());
  EXPECT_EQ(status.SerializeAsString(), bytes);

  RpcStatusMsg copy;
  copy.MergeFrom(status);
  EXPECT_EQ(copy.SerializeAsString(), bytes);
}

TEST(Records, CarryTextThatIsNotUtf8) {
  FqdnMsg sent;
  // Neither byte can occur in UTF-8, so a parser that insisted on valid text would refuse this or
  // change it.
  sent.set_fqdn("\xff\xfe");
  FqdnMsg received;
  ASSERT_TRUE(received.ParseFromString(sent.SerializeAsString()));
  EXPECT_EQ(received.fqdn(), "\xff\xfe");
}

TEST(Records, CopyingIntoThemselvesChangesNothing) {
  IpSubnetAddressMsg subnet;
  subnet.add_ipv4(1);
  // A copy is a clear followed by a merge. Without a check for the same object, the clear would
  // empty the source, too, and leave 0 addresses.
  subnet.CopyFrom(subnet);
  EXPECT_EQ(subnet.ipv4_size(), 1);
}

TEST(Records, RefuseToBeMergedIntoThemselves) {
  IpSubnetAddressMsg subnet;
  subnet.add_ipv4(1);
  EXPECT_THROW(subnet.MergeFrom(subnet), google::protobuf::FatalException);
  // The reference to the base class picks the other overload of MergeFrom, which takes any message
  // and has to refuse as well.
  google::protobuf::Message const& same = subnet;
  EXPECT_THROW(subnet.MergeFrom(same), google::protobuf::FatalException);
  messaging::appinit::AppInitConfigMsg::TopicInfoMsg nested;
  EXPECT_THROW(nested.MergeFrom(nested), google::protobuf::FatalException);
}

TEST(Records, StopAnAgentThatWasCompiledWithAnotherVersion) {
  // The statement runs in a child process, so the abort within dlopen doesn't end the tests. The
  // text is matched against what the child writes to stderr.
  EXPECT_DEATH(dlopen(OLD_AGENT, RTLD_NOW), "different versions of torvix/zyr/core_types.proto");
}

TEST(FieldOptions, TellWhatANumberStandsFor) {
  auto const& ipv4 = IpAddressMsg::descriptor()->FindFieldByName("ipv4")->options();
  EXPECT_EQ(ipv4.GetExtension(uint32_as), UINT32_IPV4);
  auto const& length = IpPrefixMsg::descriptor()->FindFieldByName("prefix_length")->options();
  EXPECT_EQ(length.GetExtension(uint32_as), UINT32_DEFAULT);
}

TEST(Registration, CanBeAskedForAgainFromAnyThread) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // All threads may enter the function at the same time. The lookup waits until they are joined,
    // so it sees the state after the last call.
    threads.emplace_back(protobuf_AddDesc_torvix_2fzyr_2fcore_5ftypes_2eproto);
  }
  for (auto& thread : threads) thread.join();
  EXPECT_NE(google::protobuf::DescriptorPool::generated_pool()->FindFileByName(
                "torvix/zyr/core_types.proto"),
            nullptr);
}

}  // namespace
}  // namespace torvix::zyr
