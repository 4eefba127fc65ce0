const HEX = '0123456789abcdef';

/** The fields as the laser models' addresses take them: unescaped. */
export function toQueryString(params: Record<string, unknown> = {}, prefix = '?'): string {
  const text = Object.entries(params)
    .map(([name, value]) => `${name}=${value}`)
    .join('&');
  return text && prefix + text;
}

/** A name for a public upload: the time and eight random digits. */
export function timeHexId(): string {
  const digits = crypto.getRandomValues(new Uint8Array(8));
  return Date.now() + Array.from(digits, (digit) => HEX[digit % 16]).join('');
}
