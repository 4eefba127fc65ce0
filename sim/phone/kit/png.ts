/*
 * Turns 8-bit pixels into PNG bytes and back. Writing puts a filter byte before each row, deflates
 * the rows and wraps the result in chunks. Reading checks the signature and the header, joins the
 * compressed parts, inflates them and undoes the row filters. Both directions rely on the same
 * layout of inflated data, in which a row takes stride + 1 bytes.
 */
import { promisify } from 'node:util';
import { crc32, deflate, inflate } from 'node:zlib';

const deflateAsync = promisify<Uint8Array, object, Buffer>(deflate);
const inflateAsync = promisify<Uint8Array, Buffer>(inflate);

/** Pixels of one byte per channel: 1 grey, 2 grey and alpha, 3 RGB, 4 RGBA. */
export interface Pixels {
  width: number;
  height: number;
  channels: number;
  data: Uint8Array;
}

const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');

/** The colour types of the format by number of channels, and back. */
const COLOR_TYPES = [-1, 0, 4, 2, 6];

export async function encodePng({ width, height, channels, data }: Pixels): Promise<Buffer> {
  const stride = width * channels;
  // Each row begins with the number of its filter, which is 0 for none.
  const rows = new Uint8Array((stride + 1) * height);
  for (let y = 0; y < height; y++) {
    rows.set(data.subarray(y * stride, (y + 1) * stride), y * (stride + 1) + 1);
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, COLOR_TYPES[channels]!], 8);
  // The files live for one job: speed counts for more than size.
  const body = await deflateAsync(rows, { level: 1 });
  return Buffer.concat([
    SIGNATURE,
    chunk('IHDR', header),
    chunk('IDAT', body),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(type: string, content: Buffer): Buffer {
  const bytes = Buffer.alloc(content.length + 12);
  bytes.writeUInt32BE(content.length, 0);
  bytes.write(type, 4, 'latin1');
  bytes.set(content, 8);
  // The checksum covers type and content; the slice leaves out the length before them and the four
  // bytes that receive the checksum itself.
  bytes.writeUInt32BE(crc32(bytes.subarray(4, -4)), content.length + 8);
  return bytes;
}

export async function decodePng(png: Buffer): Promise<Pixels> {
  if (!png.subarray(0, 8).equals(SIGNATURE)) throw new Error('not a PNG');
  // The header chunk comes first, so its content starts at 16: 8 bytes of signature, 4 of length
  // and 4 of type.
  const width = png.readUInt32BE(16);
  const height = png.readUInt32BE(20);
  const [bitDepth, colorType, , , interlace] = png.subarray(24, 29);
  const channels = COLOR_TYPES.indexOf(colorType!);
  // Palette pictures, colour type 3, are not in the table and so end here, like interlaced ones
  // and those with other bit depths.
  if (bitDepth !== 8 || channels < 0 || interlace) throw new Error('a PNG form that the kit does not read');

  const parts: Buffer[] = [];
  for (let at = 8; at < png.length; ) {
    const length = png.readUInt32BE(at);
    // The parts are slices of a single compressed stream, so they can only be inflated once joined
    // in file order.
    if (png.toString('latin1', at + 4, at + 8) === 'IDAT') parts.push(png.subarray(at + 8, at + 8 + length));
    // The 12 bytes are length, type and checksum, so even an empty chunk moves the position on.
    at += length + 12;
  }
  const rows = await inflateAsync(Buffer.concat(parts));
  return { width, height, channels, data: unfilter(rows, { stride: width * channels, height, channels }) };
}

/** Every row is stored as differences to what lies left of and above it. */
function unfilter(
  rows: Buffer,
  { stride, height, channels }: { stride: number; height: number; channels: number },
): Uint8Array {
  const data = new Uint8Array(stride * height);
  for (let y = 0; y < height; y++) {
    const filter = rows[y * (stride + 1)]!;
    const row = rows.subarray(y * (stride + 1) + 1, (y + 1) * (stride + 1));
    const at = y * stride;
    if (filter === 0) {
      data.set(row, at);
      continue;
    }
    for (let x = 0; x < stride; x++) {
      // The neighbours are read from bytes already restored, which is why rows go top down and
      // bytes left to right. Left means the same channel one pixel back; whatever lies outside the
      // picture counts as 0.
      const left = x >= channels ? data[at + x - channels]! : 0;
      const above = y ? data[at + x - stride]! : 0;
      const corner = y && x >= channels ? data[at + x - stride - channels]! : 0;
      // The byte array keeps the sum modulo 256, as the filters require: 250 + 10 is stored as 4.
      data[at + x] = row[x]! + predict(filter, left, above, corner);
    }
  }
  return data;
}

function predict(filter: number, left: number, above: number, corner: number): number {
  if (filter === 1) return left;
  if (filter === 2) return above;
  if (filter === 3) return (left + above) >> 1;
  // These are the distances of left + above - corner from its three terms. Left 10, above 20 and
  // corner 12 give 18, with distances 8, 2 and 6, so above is chosen. Ties go to left first, then
  // to above.
  const [byLeft, byAbove, byCorner] = [above - corner, left - corner, left + above - 2 * corner].map(
    Math.abs,
  );
  if (byLeft! <= byAbove! && byLeft! <= byCorner!) return left;
  return byAbove! <= byCorner! ? above : corner;
}
