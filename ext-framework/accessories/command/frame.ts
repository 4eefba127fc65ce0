import { byteText } from '@/common/byte-text';

/** The address of a frame. The first byte is also the id of the accessory on the machine's accessory platform. */
export type AccessoryRoute = readonly number[];

export const purifierRoute: AccessoryRoute = [0x45, 0x73, 0x60, 0x01, 0x00];
export const dongleRoute: AccessoryRoute = [0x47, 0x73, 0x64, 0x01, 0x00];

const START = 0xf0;
const END = 0xf7;
const PAYLOAD_AT = 1 + purifierRoute.length;

const checksumOf = (body: Uint8Array) => body.reduce((sum, byte) => sum + byte, 0) & 0x7f;

/** Adds start, checksum and end to a body, which consists of the route and the command. */
export function buildAccessoryFrame(body: Uint8Array): Uint8Array<ArrayBuffer> {
  return Uint8Array.of(START, ...body, checksumOf(body), END);
}

export function frameOfCommand(command: string, route: AccessoryRoute): Uint8Array<ArrayBuffer> {
  return buildAccessoryFrame(Uint8Array.of(...route, ...new TextEncoder().encode(`${command}\n`)));
}

/** The content of a frame, one character for each byte. Undefined for a damaged frame. */
export function readAccessoryFrame(frame: Uint8Array): string | undefined {
  const checksumAt = frame.length - 2;
  const isWhole = frame[0] === START && frame[checksumAt] === checksumOf(frame.subarray(1, checksumAt));
  return isWhole ? byteText(frame.subarray(PAYLOAD_AT, Math.max(checksumAt, PAYLOAD_AT))) : undefined;
}

const firstWord = (command: string) => command.trim().split(/\s/, 1)[0]!;

/** Some replies repeat the first word of the command before the answer. */
export function withoutEcho(reply: string, command: string): string {
  const word = firstWord(command);
  const text = reply.trim();
  const isEcho = text.startsWith(word) && !/^\S/.test(text.slice(word.length));
  return isEcho ? text.slice(word.length).trim() : text;
}

/** Replies of the accessory platform may have the command's first word anywhere. */
export function withoutWord(reply: string, command: string): string {
  return reply.replace(firstWord(command), '').trim();
}
