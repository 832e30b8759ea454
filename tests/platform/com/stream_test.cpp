#include "platform/com/stream.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/base/memory.h"

namespace {

using namespace std::string_literals;

class MemoryStreamTest : public testing::Test {
protected:
    MemoryStreamTest() { CreateStreamOnHGlobal(nullptr, TRUE, stream.Out()); }

    static HRESULT Write(IStream* to, const std::string& text) {
        return to->Write(text.data(), static_cast<ULONG>(text.size()), nullptr);
    }
    /// What the stream's block holds.
    std::string Content() {
        HGLOBAL block = nullptr;
        EXPECT_EQ(GetHGlobalFromStream(stream.Get(), &block), S_OK);
        return {static_cast<const char*>(GlobalLock(block)), GlobalSize(block)};
    }
    static HRESULT Seek(IStream* in, LONGLONG distance, DWORD origin) { return in->Seek(distance, origin, nullptr); }

    ComPtr<IStream> stream;
};

}  // namespace

TEST_F(MemoryStreamTest, FillsGapsWithZerosAndKeepsAnExactBlock) {
    EXPECT_EQ(Content(), "");
    Write(stream.Get(), "abcdef");
    stream->SetSize(2);
    Seek(stream.Get(), 3, STREAM_SEEK_END);
    Write(stream.Get(), "z");
    EXPECT_EQ(Content(), "ab\0\0\0z"s);

    std::string expected = Content();
    Seek(stream.Get(), 0, STREAM_SEEK_END);
    for (int i = 0; i < 5000; ++i) {
        Write(stream.Get(), "0123456");
        expected += "0123456";
    }
    EXPECT_EQ(Content(), expected);
    STATSTG status;
    EXPECT_EQ(stream->Stat(&status, 0), S_OK);
    EXPECT_EQ(status.cbSize, expected.size());
}

TEST_F(MemoryStreamTest, ReportsShortReads) {
    Write(stream.Get(), "abc");
    Seek(stream.Get(), 1, STREAM_SEEK_SET);
    char data[8];
    ULONG read = 99;
    EXPECT_EQ(stream->Read(data, 2, &read), S_OK);
    EXPECT_EQ(stream->Read(data, 1, &read), S_FALSE);
    EXPECT_EQ(read, 0u);
    EXPECT_TRUE(FAILED(Seek(stream.Get(), -1, STREAM_SEEK_SET)));
    EXPECT_EQ(Seek(stream.Get(), INT64_MAX, STREAM_SEEK_SET), S_OK);
    EXPECT_EQ(stream->Read(data, 1, &read), S_FALSE);
    EXPECT_EQ(Write(stream.Get(), "x"), STG_E_MEDIUMFULL);
    EXPECT_EQ(Content(), "abc");
}

TEST_F(MemoryStreamTest, SharesItsMemoryWithClones) {
    Write(stream.Get(), "abc");
    ComPtr<IStream> clone;
    ASSERT_EQ(stream->Clone(clone.Out()), S_OK);
    Write(clone.Get(), "def");
    Seek(stream.Get(), 0, STREAM_SEEK_SET);
    // The target grows the memory that is being read.
    ULONGLONG read, written;
    EXPECT_EQ(stream->CopyTo(clone.Get(), 6, &read, &written), S_OK);
    EXPECT_EQ(read, 6u);
    EXPECT_EQ(written, 6u);
    EXPECT_EQ(Content(), "abcdefabcdef");
}

TEST_F(MemoryStreamTest, CarriesClassIds) {
    constexpr CLSID Id{0x01020304, 0x0506, 0x0708, {9, 10, 11, 12, 13, 14, 15, 16}};
    EXPECT_EQ(WriteClassStm(stream.Get(), Id), S_OK);
    EXPECT_EQ(Content(), "\x04\x03\x02\x01\x06\x05\x08\x07\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10");
    CLSID read;
    Seek(stream.Get(), 0, STREAM_SEEK_SET);
    EXPECT_EQ(ReadClassStm(stream.Get(), &read), S_OK);
    EXPECT_TRUE(read == Id);
    EXPECT_EQ(ReadClassStm(stream.Get(), &read), STG_E_READFAULT);
    EXPECT_TRUE(read == GUID_NULL);
}
