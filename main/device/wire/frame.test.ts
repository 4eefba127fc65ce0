import { describe, expect, test } from 'vitest';
import { crc16 } from '@/common/crc16';
import { type Bytes, buildFrame, parseFrame } from './frame';
import { FrameBuffer, splitFrames } from './frame-buffer';
import { FrameCodec } from './frame-codec';
import { JsonCodec } from './json-codec';

const bytes = (...values: number[]): Bytes => Uint8Array.from(values);
const join = (...parts: Bytes[]): Bytes => bytes(...parts.flatMap((part) => [...part]));

/** A copy of the frame with one byte changed. The header's CRC is corrected unless `sealed` is false. */
function spoil(frame: Bytes, index: number, { sealed = true } = {}): Bytes {
  const copy = frame.slice();
  copy[index]! ^= 0x01;
  const crc = crc16(copy, 0, 8);
  if (sealed) copy.set([crc >> 8, crc & 0xff], 8);
  return copy;
}

const payload = bytes(1, 2, 3, 4, 5);

test('a frame has the layout that machines expect', () => {
  expect(buildFrame(bytes(0x96, 0, 0), 0x20)).toEqual(
    bytes(0xba, 0xbe, 0, 0, 3, 0x20, 0x2c, 0xe0, 0xc6, 0xc9, 0x96, 0, 0),
  );
  expect(parseFrame(buildFrame(bytes()))).toEqual(bytes());
  expect(() => buildFrame(new Uint8Array(2 ** 24))).toThrow(RangeError);
});

test.each([
  ['too short', bytes(0xba, 0xbe), '数据长度不足，无法解析帧头'],
  ['another magic', bytes(0x0a, 0xbe, 0, 0, 0, 4, 0, 0, 0, 0), '帧头不匹配: 0xABE (应为 0xBABE)'],
  ['surplus bytes', join(buildFrame(payload), bytes(6, 7)), '数据长度不匹配: 帧指示长度 5，实际数据长度 7'],
  ['a broken header', spoil(buildFrame(payload), 6, { sealed: false }), /^帧头CRC16校验失败: 计算值 0x/],
  ['a broken payload', spoil(buildFrame(payload), 12), /^数据CRC16校验失败: 计算值 0x/],
])('refuses a frame with %s', (_, frame, message) => {
  expect(() => parseFrame(frame)).toThrow(message);
});

test.each([0x80, 0xa1, 0xff])('type %i asks for no check of the payload', (type) => {
  expect(parseFrame(spoil(buildFrame(payload, type), 10))).toEqual(bytes(0, 2, 3, 4, 5));
});

describe('the stream of a connection', () => {
  const one = buildFrame(payload);
  const two = buildFrame(bytes(9), 0xa1);

  test.each<[string, Bytes[], Bytes[]]>([
    ['two glued frames', [join(one, two)], [payload, bytes(9)]],
    ['a frame in three pieces', [one.slice(0, 4), one.slice(4, 12), one.slice(12)], [payload]],
    ['the rest of one frame and another', [one.slice(0, 11), join(one.slice(11), two)], [payload, bytes(9)]],
    ['garbage between frames', [join(bytes(1, 0xba, 2), one, bytes(0xba, 0xba), two)], [payload, bytes(9)]],
    ['garbage only, then a frame', [bytes(...Array(20).fill(0xba)), one], [payload]],
  ])('%s', (_, chunks, expected) => {
    const buffer = new FrameBuffer();
    expect(chunks.flatMap((chunk) => splitFrames(buffer, chunk))).toEqual(expected);
    expect(buffer.position).toBe(0);
  });

  test('goes on after a bad frame', () => {
    const buffer = new FrameBuffer();
    expect(() => splitFrames(buffer, join(spoil(one, 12), two.slice(0, 5)))).toThrow('数据CRC16校验失败');
    expect(splitFrames(buffer, two.slice(5))).toEqual([bytes(9)]);
  });

  test('an overflow keeps only the new bytes, or none that are too many', () => {
    const buffer = new FrameBuffer(40);
    buffer.append(new Uint8Array(30));
    buffer.append(join(one, bytes(0xba)));
    expect(buffer.position).toBe(16);
    expect(buffer.getNextFrame()).toEqual(one);
    buffer.append(new Uint8Array(41));
    expect(buffer.position).toBe(0);
    buffer.append(two);
    buffer.dispose();
    buffer.append(two);
    expect(buffer.getNextFrame()).toBeNull();
  });

  test('uses its whole capacity again and again', () => {
    const buffer = new FrameBuffer(40);
    buffer.append(one.slice(0, 14));
    for (let round = 0; round < 20; round++) {
      buffer.append(join(one.slice(14), one.slice(0, 14)));
      expect(buffer.getNextFrame()).toEqual(one);
    }
  });
});

test('a message that is no JSON costs none of those that arrive with it', () => {
  const frames = ['{"url":"a"}', '{"z":nan}', '{"url":"b"}'].map((text) =>
    buildFrame(new TextEncoder().encode(text)),
  );
  expect(new FrameCodec().decode(join(...frames).buffer)).toEqual([{ url: 'a' }, { url: 'b' }]);
});

test.each([
  ['a report after its header', new TextEncoder().encode('0123456789{"level":2}').buffer, 1],
  ['a report as text', '{"level":1,"code":"é"}', 1],
  ['an object without level', '{"code":1}', 0],
  ['a list', '[{"level":1}]', 0],
  ['a broken text', '{"level"', 0],
  ['nothing', '', 0],
])('the old protocol: %s', (_, raw, count) => {
  const messages = new JsonCodec().decode(raw);
  expect(messages).toHaveLength(count);
  if (count)
    expect(messages[0]).toMatchObject({
      type: 'request',
      method: 'REPORT',
      data: { level: expect.any(Number) },
    });
});
