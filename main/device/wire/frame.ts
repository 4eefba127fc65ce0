import { crc16 } from '@/common/crc16';
import { createLogger } from '@/main/bridge/logger';

/*
 * | 0  magic BA BE | 2  payload length | 5  type | 6  payload CRC | 8  CRC of bytes 0 to 7 | 10  payload |
 *
 * Every number is big-endian. Instructions, files, camera pictures and the Bluetooth messages of a new
 * machine all travel in this frame.
 */
export const FRAME_MAGIC = 0xbabe;
export const HEADER_LENGTH = 10;
const HEADER_CRC_AT = 8;
const MAX_PAYLOAD = 0xffffff;

export const FrameType = { MESSAGE: 0x04, STREAM: 0xa1 } as const;
/** A type with this bit tells the receiver not to check the payload. */
const UNCHECKED_PAYLOAD = 0x80;

/** Bytes in memory of their own, as sockets and files want them. */
export type Bytes = Uint8Array<ArrayBuffer>;

const logger = createLogger('[Frame]');

export interface FrameHeader {
  magic: number;
  length: number;
  type: number;
  payloadCrc: number;
  headerCrc: number;
}

export function readFrameHeader(frame: Uint8Array): FrameHeader {
  const at = (index: number) => frame[index] ?? 0;
  return {
    magic: (at(0) << 8) | at(1),
    length: (at(2) << 16) | (at(3) << 8) | at(4),
    type: at(5),
    payloadCrc: (at(6) << 8) | at(7),
    headerCrc: (at(8) << 8) | at(9),
  };
}

/** A frame whose payload is written in place, which spares large payloads one copy. */
export function composeFrame(length: number, type: number, writePayload: (payload: Bytes) => void): Bytes {
  if (length > MAX_PAYLOAD) throw new RangeError(`a frame holds no ${length} bytes`);
  const frame = new Uint8Array(HEADER_LENGTH + length);
  writePayload(frame.subarray(HEADER_LENGTH));
  const payloadCrc = crc16(frame, HEADER_LENGTH);
  frame.set([
    FRAME_MAGIC >> 8,
    FRAME_MAGIC & 0xff,
    length >> 16,
    (length >> 8) & 0xff,
    length & 0xff,
    type,
    payloadCrc >> 8,
    payloadCrc & 0xff,
  ]);
  const headerCrc = crc16(frame, 0, HEADER_CRC_AT);
  frame[HEADER_CRC_AT] = headerCrc >> 8;
  frame[HEADER_CRC_AT + 1] = headerCrc & 0xff;
  return frame;
}

export function buildFrame(payload: Uint8Array, type: number = FrameType.MESSAGE): Bytes {
  return composeFrame(payload.length, type, (target) => target.set(payload));
}

const hex = (value: number) => `0x${value.toString(16).toUpperCase()}`;

function findFault(frame: Uint8Array, header: FrameHeader): string | undefined {
  if (frame.length < HEADER_CRC_AT) return '数据长度不足，无法解析帧头';
  if (header.magic !== FRAME_MAGIC) return `帧头不匹配: ${hex(header.magic)} (应为 0xBABE)`;
  const received = frame.length - HEADER_LENGTH;
  if (received !== header.length) {
    return `数据长度不匹配: 帧指示长度 ${header.length}，实际数据长度 ${received}`;
  }
  const headerCrc = crc16(frame, 0, HEADER_CRC_AT);
  if (headerCrc !== header.headerCrc) {
    return `帧头CRC16校验失败: 计算值 ${hex(headerCrc)}，帧中值 ${hex(header.headerCrc)}`;
  }
  if (header.type & UNCHECKED_PAYLOAD) return undefined;
  const payloadCrc = crc16(frame, HEADER_LENGTH);
  if (payloadCrc !== header.payloadCrc) {
    return `数据CRC16校验失败: 计算值 ${hex(payloadCrc)}，帧中值 ${hex(header.payloadCrc)}`;
  }
  return undefined;
}

/** The payload of one whole frame, as a view of the frame's bytes. */
export function parseFrame(frame: Bytes): Bytes {
  const fault = findFault(frame, readFrameHeader(frame));
  if (fault === undefined) return frame.subarray(HEADER_LENGTH);
  // Only the header is logged, as the payload may hold tokens.
  logger.error('解析响应数据失败:', fault, 'data:', frame.subarray(0, HEADER_LENGTH).join(','));
  throw new Error(fault);
}
