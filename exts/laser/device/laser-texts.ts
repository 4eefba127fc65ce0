import { toHex } from '@/common/bytes';

/** The fields as a query string, unescaped, as the lasers' addresses need them. */
export function toQueryString(params: Record<string, unknown> = {}, prefix = '?'): string {
  const text = Object.entries(params)
    .map(([name, value]) => `${name}=${value}`)
    .join('&');
  return text && prefix + text;
}

/** A name for a public upload: the time and eight random digits. */
export function timeHexId(): string {
  return Date.now() + toHex(crypto.getRandomValues(new Uint8Array(4)));
}
