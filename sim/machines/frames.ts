/*
 * The machines' own reading and writing of the LAN frame, kept apart from the app's so that each shows the
 * other's faults:
 *
 *   BA BE | payload length, 3 bytes | type | payload CRC, 2 | CRC of the 8 bytes before, 2 | payload
 */
const MAGIC = Buffer.from([0xba, 0xbe]);
const HEADER = 10;
/** A type with this bit tells the receiver not to check the payload. */
const UNCHECKED = 0x80;

export const MESSAGE = 0x04;
export const STREAM = 0xa1;

/** CRC-16/ARC, bit by bit: messages are short, and the payloads of the streams go unchecked. */
function crc(bytes: Uint8Array): number {
  let sum = 0;
  for (const byte of bytes) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit++) sum = sum & 1 ? (sum >>> 1) ^ 0xa001 : sum >>> 1;
  }
  return sum;
}

export function encodeFrame(payload: Uint8Array, type = MESSAGE): Buffer {
  const header = Buffer.alloc(HEADER);
  MAGIC.copy(header);
  header.writeUIntBE(payload.length, 2, 3);
  header[5] = type;
  if (!(type & UNCHECKED)) header.writeUInt16BE(crc(payload), 6);
  header.writeUInt16BE(crc(header.subarray(0, 8)), 8);
  return Buffer.concat([header, payload]);
}

/** Puts the payloads of one connection together. Damaged frames are dropped. */
export class FrameReader {
  private rest: Buffer = Buffer.alloc(0);

  read(chunk: Buffer): Buffer[] {
    const payloads: Buffer[] = [];
    let bytes = this.rest.length ? Buffer.concat([this.rest, chunk]) : chunk;
    for (let at = bytes.indexOf(MAGIC); at >= 0; at = bytes.indexOf(MAGIC)) {
      bytes = bytes.subarray(at);
      if (bytes.length < HEADER) break;
      if (crc(bytes.subarray(0, 8)) !== bytes.readUInt16BE(8)) {
        bytes = bytes.subarray(MAGIC.length);
        continue;
      }
      const end = HEADER + bytes.readUIntBE(2, 3);
      if (bytes.length < end) break;
      const payload = bytes.subarray(HEADER, end);
      if (bytes[5]! & UNCHECKED || crc(payload) === bytes.readUInt16BE(6)) payloads.push(payload);
      bytes = bytes.subarray(end);
    }
    this.rest = bytes;
    return payloads;
  }
}
