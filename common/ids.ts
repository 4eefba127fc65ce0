function randomBytes(length: number): Uint8Array {
  return crypto.getRandomValues(new Uint8Array(length));
}

const HEX = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'));

/** A random UUID of version 4. Used instead of `crypto.randomUUID`, which is missing in pages loaded over plain HTTP. */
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

/** Whether a text can safely be used as one part of a path: no separators, no "..", and not ".". */
export function isSafePathPart(text: string): boolean {
  return text !== '.' && !/[/\\]|\.\./.test(text);
}

/** Whether two serial numbers belong to different machines. An unknown number may belong to any machine. */
export function isOtherMachine(expected = '', found = ''): boolean {
  return expected !== '' && found !== '' && expected.toLowerCase() !== found.toLowerCase();
}
