const QUOTE = 0x22;
const BACKSLASH = 0x5c;
/** In bytes. */
const LONG = 100_000;

function isEscaped(json: Uint8Array, at: number): boolean {
  let start = at;
  while (json[start - 1] === BACKSLASH) start--;
  return (at - start) % 2 === 1;
}

/**
 * Empties long texts in JSON, such as pictures. A project with many photos would otherwise need more memory than a phone
 * gives a page. The given bytes are overwritten.
 */
export function withoutLongTexts(json: Uint8Array): Uint8Array {
  let length = 0;
  let from = 0;
  const keep = (end: number) => {
    json.copyWithin(length, from, end);
    length += end - from;
  };
  let start: number | undefined;
  for (let at = json.indexOf(QUOTE); at >= 0; at = json.indexOf(QUOTE, at + 1)) {
    if (start === undefined) {
      start = at;
    } else if (!isEscaped(json, at)) {
      if (at - start > LONG) {
        keep(start + 1);
        from = at;
      }
      start = undefined;
    }
  }
  keep(json.length);
  return json.subarray(0, length);
}
