export interface ImageSize {
  width: number;
  height: number;
}

const PNG = Buffer.from('89504e470d0a1a0a', 'hex');

/** The pixel size out of a PNG's or JPEG's header. */
export function imageSize(image: Buffer): ImageSize {
  if (image.subarray(0, 8).equals(PNG))
    return { width: image.readUInt32BE(16), height: image.readUInt32BE(20) };
  if (image.readUInt16BE(0) !== 0xffd8) throw new Error('neither a PNG nor a JPEG');
  let at = 2;
  while (!isFrame(image.readUInt8(at + 1))) at += 2 + image.readUInt16BE(at + 2);
  return { width: image.readUInt16BE(at + 7), height: image.readUInt16BE(at + 5) };
}

/** SOF0 to SOF15 without the three tables among them. */
function isFrame(marker: number): boolean {
  return marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
}
