// Markers of ITU-T T.81.
const START_OF_IMAGE = 0xd8;
const FILL = 0xff;

/** Markers without a length: TEM, RSTn, SOI, EOI. */
const isStandalone = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd9);
/** SOFn. DHT, JPG and DAC lie in the same range. */
const isStartOfFrame = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);

/** The size in pixels from the header of a JPEG picture. Null for other files. */
export function readJpegSize(bytes: Uint8Array): { width: number; height: number } | null {
  if (bytes.length < 4 || bytes[0] !== FILL || bytes[1] !== START_OF_IMAGE) return null;
  const read16 = (at: number) => (bytes[at]! << 8) | bytes[at + 1]!;
  let at = 2;
  while (at + 3 < bytes.length) {
    const marker = bytes[at + 1]!;
    if (bytes[at] !== FILL || marker === FILL) {
      at += 1;
    } else if (isStandalone(marker)) {
      at += 2;
    } else if (isStartOfFrame(marker)) {
      if (at + 9 > bytes.length) return null;
      const [height, width] = [read16(at + 5), read16(at + 7)];
      return width && height ? { width, height } : null;
    } else {
      const length = read16(at + 2);
      if (length < 2) return null;
      at += 2 + length;
    }
  }
  return null;
}
