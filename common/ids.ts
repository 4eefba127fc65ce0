function randomBytes(length: number): Uint8Array {
  return crypto.getRandomValues(new Uint8Array(length));
}

const HEX = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'));

/** A random UUID of version 4; `crypto.randomUUID` is missing where the page came over plain HTTP. */
export function uuid(): string {
  const bytes = randomBytes(16);
  bytes[6] = (bytes[6]! & 0x0f) | 0x40;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  let text = '';
  for (let at = 0; at < 16; at++) {
    if (at === 4 || at === 6 || at === 8 || at === 10) text += '-';
    text += HEX[bytes[at]!];
  }
  return text;
}

const ALPHABET = '0123456789abcdefghijklmnopqrstuvwxyz';

/** A random key of lower-case letters and digits. */
export function randomKey(length: number): string {
  return Array.from(randomBytes(length), (byte) => ALPHABET[byte % ALPHABET.length]).join('');
}

/** True for a text that may become one part of a path: no separators, no way up, and not the folder itself. */
export function isSafePathPart(text: string): boolean {
  return text !== '.' && !/[/\\]|\.\./.test(text);
}

/** Two machines by their serial numbers, of which each may be unknown. */
export function isOtherMachine(expected = '', found = ''): boolean {
  return expected !== '' && found !== '' && expected.toLowerCase() !== found.toLowerCase();
}
