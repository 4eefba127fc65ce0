import { toHex } from '@/common/bytes';

/** A name for a public upload: the time and eight random digits. */
export function timeHexId(): string {
  return Date.now() + toHex(crypto.getRandomValues(new Uint8Array(4)));
}
