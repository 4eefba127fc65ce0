import type { RequestRecord } from './connector-context';
import type { Bytes } from './frame';

/** One decoded device message: a report or notice that the device starts, or its reply to a request. */
export interface ChannelMessage {
  /** "request" for what the device starts; anything else marks a reply. */
  type?: string;
  method?: string;
  url?: string;
  data?: unknown;
  version?: string;
  /** The `reqId` of the request that a reply answers. */
  transactionId?: number;
  /** 0 for success. */
  code?: number;
  message?: string;
}

export interface MessageCodec {
  encode(request: RequestRecord): string | Bytes;
  /** Never fails: data that can't be read gives no messages. */
  decode(raw: unknown): ChannelMessage[];
}
