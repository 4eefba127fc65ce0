import { isRecord } from '@/common/records';
import { createLogger } from '@/main/bridge/logger';
import type { RequestRecord } from './connector-context';
import { type Bytes, buildFrame } from './frame';
import { FrameBuffer, splitFrames } from './frame-buffer';
import type { ChannelMessage, MessageCodec } from './message-codec';
import { binaryOf } from './web-socket';

const logger = createLogger('[FrameCodec]');

/** The instruction channel of the new protocol: each frame carries one JSON record. */
export class FrameCodec implements MessageCodec {
  private readonly buffer = new FrameBuffer();
  private readonly decoder = new TextDecoder();

  encode({ url, method, params, data, reqId, sessionToken }: RequestRecord): Bytes {
    const text = JSON.stringify({ url, method, params, data, reqId, sessionToken });
    return buildFrame(new TextEncoder().encode(text));
  }

  decode(raw: unknown): ChannelMessage[] {
    const bytes = binaryOf(raw);
    if (!bytes) return [];
    try {
      return splitFrames(this.buffer, bytes).flatMap((payload) => this.read(payload));
    } catch (error) {
      logger.error('消息解析失败', error);
      return [];
    }
  }

  /** Frames often arrive together. One that can't be read must not keep the others from being read. */
  private read(payload: Bytes): ChannelMessage[] {
    try {
      const message: unknown = JSON.parse(this.decoder.decode(payload));
      return isRecord(message) ? [message] : [];
    } catch (error) {
      logger.error('消息解析失败', error);
      return [];
    }
  }
}
