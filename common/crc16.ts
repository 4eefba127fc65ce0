/**
 * CRC-16/ARC: "123456789" gives 0xBB3D. `TABLES[n]` has the remainder of each byte followed by `n` zero bytes, so that eight
 * bytes can be processed in one step. This matters, as whole files and camera pictures are checked.
 */
const TABLES = [new Uint16Array(256)];
for (let byte = 0; byte < 256; byte++) {
  let crc = byte;
  for (let bit = 0; bit < 8; bit++) crc = crc & 1 ? (crc >>> 1) ^ 0xa001 : crc >>> 1;
  TABLES[0]![byte] = crc;
}
for (let zeros = 1; zeros < 8; zeros++) {
  TABLES.push(TABLES[zeros - 1]!.map((crc) => (crc >>> 8) ^ TABLES[0]![crc & 0xff]!));
}
const [T0, T1, T2, T3, T4, T5, T6, T7] = TABLES as [
  Uint16Array,
  Uint16Array,
  Uint16Array,
  Uint16Array,
  Uint16Array,
  Uint16Array,
  Uint16Array,
  Uint16Array,
];

export function crc16(bytes: Uint8Array, start = 0, end = bytes.length): number {
  let crc = 0;
  let at = start;
  for (; at + 8 <= end; at += 8) {
    crc =
      T7[(bytes[at]! ^ crc) & 0xff]! ^
      T6[bytes[at + 1]! ^ (crc >>> 8)]! ^
      T5[bytes[at + 2]!]! ^
      T4[bytes[at + 3]!]! ^
      T3[bytes[at + 4]!]! ^
      T2[bytes[at + 5]!]! ^
      T1[bytes[at + 6]!]! ^
      T0[bytes[at + 7]!]!;
  }
  for (; at < end; at++) crc = (crc >>> 8) ^ T0[(crc ^ bytes[at]!) & 0xff]!;
  return crc;
}
