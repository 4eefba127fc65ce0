import { byteText } from '@/common/byte-text';

/*
 * Older firmware speaks in plain text, one frame at a time:
 *
 *   F0 | 3 route bytes | text and newline | checksum | F7
 */
const START = 0xf0;
const END = 0xf7;
const ROUTE = [0x00, 0x10, 0x00];
const TEXT_AT = 1 + ROUTE.length;

const checksum = (bytes: ArrayLike<number>) => Array.from(bytes).reduce((sum, byte) => sum + byte, 0) & 0x7f;

export function isBleLegacyData(bytes: ArrayLike<number>): boolean {
  return bytes[0] === START;
}

export function buildBleLegacyFrame(command: string): number[] {
  const content = [...ROUTE, ...new TextEncoder().encode(`${command}\n`)];
  return [START, ...content, checksum(content), END];
}

/** The text of a received frame, or undefined if the frame is damaged. */
export function parseBleLegacyFrame(frame: ArrayLike<number>): string | undefined {
  const bytes = Uint8Array.from(frame);
  const content = bytes.subarray(1, -2);
  if (!isBleLegacyData(bytes) || bytes.at(-2) !== checksum(content)) return undefined;
  return byteText(bytes.subarray(TEXT_AT, -2)).trim();
}
