import { cbc } from '@noble/ciphers/aes.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha512 } from '@noble/hashes/sha2.js';
import { concatBytes } from '@/common/bytes';
import { crc16 } from '@/common/crc16';
import { buildFrame, FRAME_MAGIC, HEADER_LENGTH, readFrameHeader } from '../../wire/frame';
import { randomBleText } from './ble-keys';

/*
 * The messages of current firmware travel in the frame of the LAN. Their body:
 *
 *   request: command | IV, 16 bytes | ciphertext | HMAC of all before, 64 bytes
 *   reply:   command + 0x80 | response code, 2 bytes | IV | ciphertext | HMAC
 *
 * Without a text there is neither IV nor ciphertext.
 */
export const BleCommand = {
  START: 0x11,
  WIFI_LIST: 0x12,
  SET_WIFI: 0x13,
  BIND: 0x14,
  TOKEN: 0x15,
  END_PAIRING: 0x16,
} as const;
export type BleCommand = (typeof BleCommand)[keyof typeof BleCommand];

export interface BleReply {
  /** The code of the request plus 0x80. */
  command: number;
  /** 0 is success. */
  responseCode: number;
  plainText: string;
}

const REQUEST_TYPE = 0x20;
const IV_LENGTH = 16;
const HMAC_LENGTH = 64;
/** Command and response code. */
const REPLY_HEAD = 3;

const utf8 = (text: string) => new TextEncoder().encode(text);

export { crc16 as bleCrc16 };

export function bleHmacSha512(key: string, bytes: Uint8Array): Uint8Array {
  return hmac(sha512, utf8(key), bytes);
}

export function buildPacket(command: number, aesKey: string, hmacKey = '', plainText = ''): Uint8Array {
  const parts: Uint8Array[] = [Uint8Array.of(command)];
  if (plainText) {
    const iv = utf8(randomBleText(IV_LENGTH));
    parts.push(iv, cbc(utf8(aesKey), iv).encrypt(utf8(plainText)));
  }
  if (hmacKey) parts.push(bleHmacSha512(hmacKey, concatBytes(parts)));
  return buildFrame(concatBytes(parts), REQUEST_TYPE);
}

/** The part of the current frame that has arrived, and bytes after its end. */
let received: Uint8Array = new Uint8Array();

export function resetBleReceiveBuffer(): void {
  received = new Uint8Array();
}

/**
 * Takes the next piece of the machine's data and returns the reply that it completes. If it completes several, an empty
 * chunk returns the next one.
 */
export function parseAndDecryptPacket(
  chunk: ArrayLike<number>,
  aesKey: string,
  hmacKey = '',
): BleReply | undefined {
  const bytes = Uint8Array.from(chunk);
  if (beginsFrame(bytes)) resetBleReceiveBuffer();
  received = concatBytes([received, bytes]);
  if (received.length < HEADER_LENGTH) return undefined;
  try {
    const { magic, length } = readFrameHeader(received);
    if (magic !== FRAME_MAGIC) throw new Error('起始标志错误');
    const end = HEADER_LENGTH + length;
    if (received.length < end) return undefined;
    const frame = received.subarray(0, end);
    received = received.slice(end);
    return readReply(checkedBody(frame), aesKey, hmacKey);
  } catch (error) {
    resetBleReceiveBuffer();
    throw error;
  }
}

/** The checksum is compared as well, because data within a frame may also begin with the magic number. */
function beginsFrame(chunk: Uint8Array): boolean {
  const { magic, headerCrc } = readFrameHeader(chunk);
  if (magic !== FRAME_MAGIC) return false;
  return chunk.length < HEADER_LENGTH || crc16(chunk, 0, HEADER_LENGTH - 2) === headerCrc;
}

function checkedBody(frame: Uint8Array): Uint8Array {
  const { headerCrc, payloadCrc } = readFrameHeader(frame);
  if (crc16(frame, 0, HEADER_LENGTH - 2) !== headerCrc) throw new Error('首部CRC校验失败');
  if (crc16(frame, HEADER_LENGTH) !== payloadCrc) throw new Error('报文体CRC校验失败');
  const body = frame.subarray(HEADER_LENGTH);
  if (body.length < REPLY_HEAD) throw new Error('报文体长度不足');
  return body;
}

function readReply(body: Uint8Array, aesKey: string, hmacKey: string): BleReply {
  const reply = { command: body[0]!, responseCode: (body[1]! << 8) | body[2]!, plainText: '' };
  const dataLength = body.length - REPLY_HEAD;
  if (dataLength === 0) return reply;
  if (dataLength < IV_LENGTH) throw new Error('报文体数据长度不足，无法提取 IV');
  if (dataLength <= HMAC_LENGTH) {
    if (!isSigned(body, REPLY_HEAD, hmacKey)) throw new Error('完整性校验失败');
    return reply;
  }
  const cipherStart = REPLY_HEAD + IV_LENGTH;
  const cipherEnd = body.length - (hmacKey ? HMAC_LENGTH : 0);
  if (cipherEnd < cipherStart) throw new Error('解密失败: 加密数据长度不足');
  if (hmacKey && !isSigned(body, cipherEnd, hmacKey)) throw new Error('解密失败: 完整性校验失败');
  try {
    const cipher = cbc(utf8(aesKey), body.subarray(REPLY_HEAD, cipherStart));
    const text = cipher.decrypt(body.subarray(cipherStart, cipherEnd));
    return { ...reply, plainText: new TextDecoder('utf-8', { fatal: true }).decode(text) };
  } catch (error) {
    throw new Error(`解密失败: ${(error as Error).message}`);
  }
}

/** Whether the bytes after `end` are the HMAC of all bytes before it. */
function isSigned(body: Uint8Array, end: number, hmacKey: string): boolean {
  const signature = body.subarray(end);
  const expected = bleHmacSha512(hmacKey, body.subarray(0, end));
  return signature.length === expected.length && signature.every((byte, index) => byte === expected[index]);
}

/** The protocol version from the machine's answer to the start; 0 for firmware that issues no permanent token. */
export function parseBleProtocolVersion(text: string): number {
  try {
    const version = JSON.parse(text)?.ver;
    return Number.isFinite(version) && version > 0 ? Math.floor(version) : 0;
  } catch {
    return 0;
  }
}
