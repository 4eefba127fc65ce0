import { bleDefaultKey } from '@/main/settings';

/** The texts with which both ends encrypt and sign. They must never be logged. */
export interface BleKeys {
  aes: string;
  hmac: string;
}

const AES_LENGTH = 32;
const HMAC_LENGTH = 64;
const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789';

/** Repeats the text up to the given length. */
export function padBleKey(text = '', length = AES_LENGTH): string {
  const source = text || bleDefaultKey;
  return source.repeat(Math.ceil(length / source.length)).slice(0, length);
}

export function randomBleText(length: number): string {
  const bytes = crypto.getRandomValues(new Uint8Array(length));
  return Array.from(bytes, (byte) => LETTERS[byte % LETTERS.length]).join('');
}

/** The keys of the first request. The machine knows them too, as they are made from its Bluetooth name. */
export function nameKeys(name?: string): BleKeys {
  return { aes: padBleKey(name, AES_LENGTH), hmac: padBleKey(name, HMAC_LENGTH) };
}

/** The keys of all later requests. */
export function newWorkingKeys(): BleKeys {
  return { aes: randomBleText(AES_LENGTH), hmac: randomBleText(HMAC_LENGTH) };
}
