/** Engines limit the number of arguments of a call. This is far below all limits. */
const SLICE = 32_768;

/** The bytes as a text with one character of the same code for each of them. */
export function byteText(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at += SLICE) {
    text += String.fromCharCode(...bytes.subarray(at, at + SLICE));
  }
  return text;
}

export function toBase64(bytes: Uint8Array): string {
  return btoa(byteText(bytes));
}
