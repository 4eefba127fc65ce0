import { byteText } from '@/common/byte-text';
import { isRecord } from '@/common/records';
import { createLogger } from '@/main/bridge/logger';
import { HEADER_LENGTH } from './frame';
import type { ChannelMessage, MessageCodec } from './message-codec';
import { binaryOf } from './web-socket';

const logger = createLogger('[JsonCodec]');

/** Old firmware puts a header of a frame's size before its JSON. Its content is not used. */
function textOf(raw: unknown): string {
  const bytes = binaryOf(raw);
  return bytes ? byteText(bytes.subarray(HEADER_LENGTH)) : String(raw ?? '');
}

/** For the socket of the old protocol, which carries only reports. */
export class JsonCodec implements MessageCodec {
  encode(): never {
    throw new Error('JsonCodec 不支持 encode（旧协议请求走 HTTP）');
  }

  decode(raw: unknown): ChannelMessage[] {
    const text = textOf(raw);
    if (!text) return [];
    try {
      const data: unknown = JSON.parse(text);
      return isRecord(data) && 'level' in data ? [{ type: 'request', method: 'REPORT', data }] : [];
    } catch (error) {
      logger.error('消息解析失败', error);
      return [];
    }
  }
}
