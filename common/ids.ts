function randomBytes(length: number): Uint8Array {
  return crypto.getRandomValues(new Uint8Array(length));
}

/** A random UUID of version 4; `crypto.randomUUID` is missing where the page came over plain HTTP. */
export function uuid(): string {
  const bytes = randomBytes(16);
  bytes[6] = (bytes[6]! & 0x0f) | 0x40;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');
}

const ALPHABET = '0123456789abcdefghijklmnopqrstuvwxyz';

/** A random key of lower-case letters and digits. */
export function randomKey(length: number): string {
  return Array.from(randomBytes(length), (byte) => ALPHABET[byte % ALPHABET.length]).join('');
}

/** True for a text that may become one part of a path: no separators, no way up. */
export function isSafePathPart(text: string): boolean {
  return !/[/\\]|\.\./.test(text);
}
