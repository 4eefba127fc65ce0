/** The H.264 unit types that matter when frames are dropped. */
export const NalUnit = { IDR: 5, SPS: 7, PPS: 8 } as const;

/** The types of the units that begin within the first `scanLimit` bytes of a frame. */
export function nalUnitTypes(bytes: Uint8Array, scanLimit = 160, maxUnits = 3): number[] {
  const types: number[] = [];
  const limit = Math.min(bytes.length, scanLimit);
  for (let at = 0; at + 3 < limit && types.length < maxUnits; at++) {
    if (bytes[at] !== 0 || bytes[at + 1] !== 0) continue;
    const isLong = bytes[at + 2] === 0 && bytes[at + 3] === 1;
    if (bytes[at + 2] !== 1 && !isLong) continue;
    const header = at + (isLong ? 4 : 3);
    if (header >= bytes.length) break;
    types.push(bytes[header]! & 0x1f);
    at = header;
  }
  return types;
}
