/*
 * Checks the Bluetooth framing: how chunks become replies, how requests and legacy frames are laid
 * out, and how keys and the protocol version are derived. Replies are built with the real
 * `buildFrame`, fed to the parser chunk by chunk and compared with decoded replies or exact error
 * messages, so rewording an error breaks its row. The parser keeps unfinished bytes in a
 * module-wide buffer, which is why it is emptied around each test.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { bleDefaultKey } from '@/main/settings';
import { buildFrame } from '../../wire/frame';
import { nameKeys } from './ble-keys';
import { buildBleLegacyFrame, parseBleLegacyFrame } from './ble-legacy-frame';
import {
  type BleReply,
  bleHmacSha512,
  buildPacket,
  parseAndDecryptPacket,
  parseBleProtocolVersion,
  resetBleReceiveBuffer,
} from './ble-packet';

/**
 * A tuple, so that it can be spread into the AES and HMAC parameters in that order.
 */
const KEYS = ['k'.repeat(32), 'h'.repeat(64)] as const;
const hex = (bytes: ArrayLike<number>) => Buffer.from(Array.from(bytes)).toString('hex').toUpperCase();

/** A request looks like a reply, except that a reply has the response code where a request has its IV. */
function reply(command: number, code: number, data: number[] = []): number[] {
  return [...buildFrame(Uint8Array.of(command, code >> 8, code & 0xff, ...data))];
}

/**
 * The 64 data bytes are all signature, so the parser checks them and returns an empty text without
 * decrypting.
 */
const signed = (command: number, code: number) =>
  reply(command, code, [...bleHmacSha512(KEYS[1], Uint8Array.of(command, code >> 8, code & 0xff))]);

/** All replies that the chunks complete. A destroyed reply is replaced by the error. */
function receive(chunks: number[][]): (Partial<BleReply> | string)[] {
  return chunks.flatMap((chunk) => {
    const replies: (BleReply | string)[] = [];
    try {
      let next = parseAndDecryptPacket(chunk, ...KEYS);
      while (next) {
        replies.push(next);
        // An empty chunk adds nothing but lets the parser take the next whole frame from its
        // buffer.
        next = parseAndDecryptPacket([], ...KEYS);
      }
    } catch (error) {
      // Replies completed before the error stay in the list. The loop ends here, as the parser has
      // dropped its remaining bytes.
      replies.push((error as Error).message);
    }
    return replies;
  });
}

beforeEach(resetBleReceiveBuffer);
afterEach(resetBleReceiveBuffer);

describe('replies', () => {
  const first = reply(0x96, 0);
  const second = signed(0x93, 5);
  // Cut at 13, after 10 header and 3 body bytes, the second chunk starts with the magic number,
  // and only the header checksum shows that it continues the frame. Its 79 data bytes are one
  // short of IV and HMAC, hence the error.
  const deceptive = reply(0x92, 0, [0xba, 0xbe, ...Array(77).fill(1)]);
  const done = (command: number, responseCode: number) => ({ command, responseCode, plainText: '' });

  // Changing byte 3 raises the announced length from 3 to 259, so that row adds 256 bytes;
  // otherwise the parser would wait for more instead of comparing the checksum.
  it.each<[string, number[][], unknown[]]>([
    ['whole', [first], [done(0x96, 0)]],
    ['cut into three', [second.slice(0, 1), second.slice(1, 30), second.slice(30)], [done(0x93, 5)]],
    ['glued together', [[...second, ...first, ...second]], [done(0x93, 5), done(0x96, 0), done(0x93, 5)]],
    [
      'cut and glued',
      [second.slice(0, 70), [...second.slice(70), ...first.slice(0, 1)], first.slice(1)],
      [done(0x93, 5), done(0x96, 0)],
    ],
    [
      'cut where their content begins like a frame',
      [deceptive.slice(0, 13), deceptive.slice(13)],
      ['解密失败: 加密数据长度不足'],
    ],
    ['begun anew after half a frame', [second.slice(0, 40), first], [done(0x96, 0)]],
    ['after bytes that are no frame', [[...Array(12).keys()], first], ['起始标志错误', done(0x96, 0)]],
    [
      'with a damaged header',
      [first.with(3, 1).concat(Array(256).fill(0)), first],
      ['首部CRC校验失败', done(0x96, 0)],
    ],
    ['with a damaged body', [first.with(12, 1)], ['报文体CRC校验失败']],
    ['that are too short', [[...buildFrame(Uint8Array.of(0x96, 0))]], ['报文体长度不足']],
    ['with a piece of an IV', [reply(0x92, 0, Array(15).fill(1))], ['报文体数据长度不足，无法提取 IV']],
    ['with a short signature', [reply(0x92, 0, Array(32).fill(1))], ['完整性校验失败']],
    ['with a foreign signature', [reply(0x92, 0, Array(64).fill(1))], ['完整性校验失败']],
    ['with no room for a text', [reply(0x92, 0, Array(79).fill(1))], ['解密失败: 加密数据长度不足']],
    ['with a foreign text', [reply(0x92, 0, Array(96).fill(1))], ['解密失败: 完整性校验失败']],
  ])('%s', (_, chunks, expected) => {
    expect(receive(chunks)).toEqual(expected);
  });
});

it('writes what the firmware expects', () => {
  expect(hex(reply(0x96, 0).with(5, 0x20))).toMatch(/^BABE00000320/);
  // Without a text the body is 1 command byte and a 64-byte HMAC, 65 or 0x41, and the header makes
  // it 75.
  const end = buildPacket(0x16, ...KEYS);
  expect([end.length, hex(end.subarray(0, 6))]).toEqual([75, 'BABE00004120']);
  // The bytes between the markers add up to 0x12E, of which the checksum keeps the low seven bits,
  // 0x2E.
  expect(hex(buildBleLegacyFrame('M2500'))).toBe('F00010004D323530300A2EF7');
  expect(hex(buildBleLegacyFrame('M2502 A0'))).toBe('F00010004D323530322041300A41F7');
});

it('reads the one known reply', () => {
  // Its checksums are written out, so this also notices a builder and a parser that are wrong in
  // the same way.
  const bytes = [...Buffer.from('BABE000003202CE0C6C9960000', 'hex')];
  expect(receive([bytes])).toEqual([{ command: 0x96, responseCode: 0, plainText: '' }]);
});

it('takes a legacy frame only when it is whole', () => {
  const frame = buildBleLegacyFrame('M2503 A1');
  expect(parseBleLegacyFrame(frame)).toBe('M2503 A1');
  expect(parseBleLegacyFrame(frame.with(-2, 0))).toBeUndefined();
});

it('makes keys of names of any length', () => {
  // Holds only while the default key has exactly 32 characters.
  expect(nameKeys()).toEqual({ aes: bleDefaultKey, hmac: bleDefaultKey.repeat(2) });
  const name = 'abcdefghijklmnopqrstuvwxyz0123456789ABCD';
  expect(nameKeys(name)).toEqual({ aes: name.slice(0, 32), hmac: name + name.slice(0, 24) });
});

it.each([
  ['', 0],
  ['{"ver":2.7}', 2],
  ['{"ver":"2"}', 0],
  ['{"ver":-1}', 0],
  ['null', 0],
  ['v1', 0],
])('reads the protocol version of "%s" as %i', (text, version) => {
  expect(parseBleProtocolVersion(text)).toBe(version);
});
