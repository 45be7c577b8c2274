// What holds for every table of the object store, and for the masks and object types that the build
// derives from the tables.

#include <google/protobuf/descriptor_database.h>
#include <gtest/gtest.h>

#include <map>
#include <set>
#include <string>
#include <vector>

#include "torvix/zyr/marrowdb/marrowdb.pb.h"
#include "torvix/zyr/marrowdb/marrowdb_common.pb.h"
#include "torvix/zyr/marrowdb/marrowdb_ops_l2.pb.h"
#include "torvix/zyr/marrowdb/marrowdb_schema_l2.pb.h"

namespace torvix::zyr::marrowdb {
namespace {

using google::protobuf::Descriptor;
using google::protobuf::DescriptorPool;
using google::protobuf::FieldDescriptor;
using google::protobuf::FileDescriptor;

// All messages of the schema files, by full name; those with an object type id are the tables.
std::map<std::string, Descriptor const*> Records() {
  DescriptorPool const* pool = DescriptorPool::generated_pool();
  std::vector<std::string> files;
  DescriptorPool::internal_generated_database()->FindAllFileNames(&files);
  std::map<std::string, Descriptor const*> records;
  for (std::string const& name : files) {
    // Looking for the prefix at position 0 only is a test for "starts with". It lets
    // marrowdb_schema_l2 through and leaves out marrowdb_ops_l2, whose masks aren't records.
    if (name.rfind("torvix/zyr/marrowdb/marrowdb_schema_", 0) != 0) continue;
    FileDescriptor const* file = pool->FindFileByName(name);
    // Goes over top-level messages only; nested ones don't become records.
    for (int i = 0; i < file->message_type_count(); ++i) {
      records.emplace(file->message_type(i)->full_name(), file->message_type(i));
    }
  }
  return records;
}

// Asks whether the option is present, not what it holds, so messages without an id can share the
// schema files with the tables.
bool IsTable(Descriptor const* record) { return record->options().HasExtension(object_type_id); }

TEST(Tables, AreComplete) {
  std::set<uint32_t> ids;
  for (auto const& [name, table] : Records()) {
    if (!IsTable(table)) continue;
    SCOPED_TRACE(name);
    uint32_t const id = table->options().GetExtension(object_type_id);
    // The second member of the result is false if the id was there already.
    EXPECT_TRUE(ids.insert(id).second) << "another table has the id " << id;
    EXPECT_TRUE(ObjectType_IsValid(id));
    EXPECT_NE(table->options().GetExtension(domain), "");

    int keys = 0;
    for (int i = 0; i < table->field_count(); ++i) {
      if (table->field(i)->options().GetExtension(key)) ++keys;
    }
    // Exactly one field is marked as the key: neither none nor a key made of several fields.
    EXPECT_EQ(keys, 1);
  }
  // The ids are distinct and valid by now, so equal counts mean that one value of the enum belongs
  // to no table and the others have one each. With 3 tables, the enum has 4 values.
  EXPECT_EQ(ids.size() + 1, ObjectType_descriptor()->value_count());
}

TEST(Tables, ReferToTables) {
  // Tables that no schema file declares.
  std::set<std::string> const outside = {
      "torvix.zyr.marrowdb.L2VpnSessionMsg",
      "torvix.zyr.marrowdb.LogServiceRouterClusterConfigMsg",
      "torvix.zyr.marrowdb.LogRouterQosProfileConfigMsg",
      "torvix.zyr.marrowdb.LogicalPortApiMsg",
  };
  auto const records = Records();
  for (auto const& [name, record] : records) {
    for (int i = 0; i < record->field_count(); ++i) {
      FieldDescriptor const* field = record->field(i);
      std::string const parent = field->options().GetExtension(parent_key);
      // An empty option means that the field refers to nothing.
      if (parent.empty() || outside.count(parent) > 0) continue;
      SCOPED_TRACE(field->full_name() + " refers to " + parent);
      auto const table = records.find(parent);
      // Has to stop the test, since the next check would otherwise read through end().
      ASSERT_NE(table, records.end());
      EXPECT_TRUE(IsTable(table->second));
    }
  }
}

// A reader drops an object type that it doesn't know, and with it the way to parse the row.
TEST(Tables, TravelAsTypedObjects) {
  for (auto const& [name, table] : Records()) {
    if (!IsTable(table)) continue;
    SCOPED_TRACE(name);
    uint32_t const id = table->options().GetExtension(object_type_id);
    TypedObjectMsg sent;
    sent.set_object_type(static_cast<ObjectType>(id));
    // The body is opaque bytes to this message, so it needn't be a real row.
    sent.set_object_body("row");
    TypedObjectMsg received;
    ASSERT_TRUE(received.ParseFromString(sent.SerializeAsString()));
    // An unknown enum value would leave the field unset, and its getter would then return the
    // default. Without this check, a table whose id equals that default could pass unnoticed.
    ASSERT_TRUE(received.has_object_type());
    EXPECT_EQ(received.object_type(), id);
    EXPECT_EQ(received.object_body(), "row");
  }
}

TEST(Masks, MirrorEveryRecord) {
  DescriptorPool const* pool = DescriptorPool::generated_pool();
  for (auto const& [name, record] : Records()) {
    SCOPED_TRACE(name);
    // Puts "Op" before the last three letters: LogSwitchConfigMsg becomes LogSwitchConfigOpMsg. A
    // record whose name ends in anything but Msg would look for a mask under a garbled name.
    size_t const end = name.size() - 3;
    Descriptor const* mask =
        pool->FindMessageTypeByName(name.substr(0, end) + "Op" + name.substr(end));
    ASSERT_NE(mask, nullptr);
    // The mask has one field of its own besides the record's. The loop below indexes both by the
    // record's count, so a mismatch has to stop the test here.
    ASSERT_EQ(mask->field_count(), record->field_count() + 1);
    EXPECT_EQ(mask->field(0)->number(), 5001);
    for (int i = 0; i < record->field_count(); ++i) {
      // Fields are indexed in the order of declaration and the mask's own comes first, so field 0
      // of the record pairs with field 1 of the mask.
      EXPECT_EQ(mask->field(i + 1)->name(), record->field(i)->name());
      EXPECT_EQ(mask->field(i + 1)->number(), record->field(i)->number());
      EXPECT_EQ(mask->field(i + 1)->is_repeated(), record->field(i)->is_repeated());
    }
  }
}

TEST(Masks, TravelInAQueryAndAPatch) {
  LogSwitchConfigOpMsg mask;
  // The mask sets one step on a field, one on the whole of a nested message and one on the whole
  // row, so that each level makes the trip.
  mask.mutable_vni()->set_op(OpMsg::EQUALS);
  mask.mutable_id()->mutable_self()->set_op(OpMsg::SELECT);
  mask.mutable_self()->set_op(OpMsg::SET);

  LogSwitchConfigMsg value;
  value.set_vni(5001);

  StatementMsg query;
  query.set_object_type(OBJECT_TYPE_LOG_SWITCH_CONFIG);
  // Mask and value go in as serialized bytes, so the query can carry those of different tables;
  // object_type says which one to parse them as.
  query.add_where()->set_op_msg(mask.SerializeAsString());
  query.mutable_where(0)->set_value(value.SerializeAsString());
  PatchMsg patch;
  patch.set_op_msg(mask.SerializeAsString());

  LogSwitchConfigOpMsg received;
  ASSERT_TRUE(received.ParseFromString(query.where(0).op_msg()));
  EXPECT_EQ(received.vni().op(), OpMsg::EQUALS);
  EXPECT_EQ(received.id().self().op(), OpMsg::SELECT);
  // Parsing clears the message first, so the 5001 below comes from the query and not from the
  // setter above.
  ASSERT_TRUE(value.ParseFromString(query.where(0).value()));
  EXPECT_EQ(value.vni(), 5001);

  // Whoever doesn't know the table reads the step for the whole row, and loses nothing else.
  SelfOpMsg whole;
  ASSERT_TRUE(whole.ParseFromString(patch.op_msg()));
  EXPECT_EQ(whole.self().op(), OpMsg::SET);
  // SelfOpMsg keeps the steps for vni and id as unknown fields and writes them out again. Their
  // order in its bytes may differ, so they are parsed into the full mask before the comparison.
  ASSERT_TRUE(received.ParseFromString(whole.SerializeAsString()));
  EXPECT_EQ(received.SerializeAsString(), mask.SerializeAsString());
}

}  // namespace
}  // namespace torvix::zyr::marrowdb
