#include "platform/fynerrorhandler.h"

#include <cstdio>

void FynSendMessage(int, std::string_view format, std::span<const FynFormatArgument> arguments) {
  std::fputs(FynFormat(format, arguments).c_str(), stderr);
}

void FynSendNumberedMessage(int, std::int32_t number, std::span<const FynFormatArgument>) {
  std::fprintf(stderr, "[ERR %04d] \n", number);
}
