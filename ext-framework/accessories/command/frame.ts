import { byteText } from '@/common/byte-text';

/** Where a frame goes. The first byte is also the id of the accessory on the machine's accessory platform. */
export type AccessoryRoute = readonly number[];

export const purifierRoute: AccessoryRoute = [0x45, 0x73, 0x60, 0x01, 0x00];
export const dongleRoute: AccessoryRoute = [0x47, 0x73, 0x64, 0x01, 0x00];

const START = 0xf0;
const END = 0xf7;
const PAYLOAD_AT = 1 + purifierRoute.length;

const checksumOf = (body: Uint8Array) => body.reduce((sum, byte) => sum + byte, 0) & 0x7f;

/** Puts start, checksum and end around a route and what is sent there. */
export function buildAccessoryFrame(body: Uint8Array): Uint8Array<ArrayBuffer> {
  return Uint8Array.of(START, ...body, checksumOf(body), END);
}

export function frameOfCommand(command: string, route: AccessoryRoute): Uint8Array<ArrayBuffer> {
  return buildAccessoryFrame(Uint8Array.of(...route, ...new TextEncoder().encode(`${command}\n`)));
}

/** What a frame carries, one character for each byte; nothing for a frame that arrived damaged. */
export function readAccessoryFrame(frame: Uint8Array): string | undefined {
  const checksumAt = frame.length - 2;
  const isWhole = frame[0] === START && frame[checksumAt] === checksumOf(frame.subarray(1, checksumAt));
  return isWhole ? byteText(frame.subarray(PAYLOAD_AT, Math.max(checksumAt, PAYLOAD_AT))) : undefined;
}

const firstWord = (command: string) => command.trim().split(/\s/, 1)[0]!;

/** Some replies repeat the command's first word before they answer. */
export function withoutEcho(reply: string, command: string): string {
  const word = firstWord(command);
  const text = reply.trim();
  const isEcho = text.startsWith(word) && !/^\S/.test(text.slice(word.length));
  return isEcho ? text.slice(word.length).trim() : text;
}

/** The accessory platform puts the word anywhere. */
export function withoutWord(reply: string, command: string): string {
  return reply.replace(firstWord(command), '').trim();
}
