/*
 * Knows which ink belongs in which slot and compares that with the cartridges reported. For
 * findInkIssues, the print mode and sku give the roads, each road gives its expected slots, and
 * inkSlotIssue judges them one by one. The roads are also used to choose heads, and inkColorKey
 * names the inks for messages.
 */
import { HeadSelector, UvSku } from '../model/hardware';
import type { InkTank } from '../uv-info';

export type InkRoad = 1 | 2;

interface ExpectedSlot {
  /**
   * Index in the list of tanks that the printer reports for the road.
   */
  at: number;
  color: string;
}

interface ExpectedRoad {
  slots: readonly ExpectedSlot[];
  /** The letter of the ink's type. */
  type: 'U' | 'D';
}

/**
 * Object.entries gives the keys as strings, with whole numbers ascending, so issues later come out
 * in the order of the slots.
 */
const slots = (colors: Readonly<Record<number, string>>): ExpectedSlot[] =>
  Object.entries(colors).map(([at, color]) => ({ at: Number(at), color }));

const uvRoad: ExpectedRoad = { slots: slots({ 0: 'C', 1: 'M', 2: 'Y', 3: 'K', 4: 'V', 5: 'W' }), type: 'U' };
const secondRoads: Readonly<Record<number, ExpectedRoad>> = {
  // The fourth place isn't checked.
  [UvSku.DOUBLE_UV]: { slots: slots({ 0: 'H', 1: 'R', 2: 'S', 4: 'D' }), type: 'U' },
  [UvSku.DOUBLE_UV_DTG]: { slots: slots({ 0: 'C', 1: 'M', 2: 'Y', 3: 'K', 4: 'S' }), type: 'D' },
};
const nothing: ExpectedRoad = { slots: [], type: 'U' };

/**
 * A sku without an entry for road 2, such as SINGLE_UV, expects nothing there and so yields no
 * issues.
 */
export const expectedInkSlots = (road: InkRoad, sku: unknown): ExpectedRoad =>
  road === 1 ? uvRoad : (secondRoads[Number(sku)] ?? nothing);

export function inkRoadsForMode(mode: string, sku: unknown): InkRoad[] {
  if (mode === 'DTF_PRINT' || mode === 'DTG_PRINT') return [2];
  const isUvPrint = ['UV_PRINT', 'ROTATE_ATTACHMENT', 'ROLL_MATERIAL'].includes(mode);
  if (isUvPrint && sku === UvSku.DOUBLE_UV) return [1, 2];
  // An unknown mode still gives road 1 on a SINGLE_UV, but no road on other printers.
  return isUvPrint || sku === UvSku.SINGLE_UV ? [1] : [];
}

export const roadsOfHead = (head: HeadSelector): InkRoad[] =>
  head === HeadSelector.ALL ? [1, 2] : [head === HeadSelector.HEAD2 ? 2 : 1];

/** Inks that only the second road holds. */
const specialInks: Readonly<Record<number, Readonly<Record<string, string>>>> = {
  [UvSku.DOUBLE_UV]: { H: 'fluorescent_yellow', R: 'fluorescent_red', S: 'soft_white', D: 'hard_white' },
  [UvSku.DOUBLE_UV_DTG]: { S: 'white' },
};
const usualInks: Readonly<Record<string, string>> = {
  C: 'cyan',
  M: 'magenta',
  Y: 'yellow',
  K: 'black',
  V: 'varnish',
  W: 'white',
};

/** The name of an ink, by the last letter of its code. */
export function inkColorKey(code: string, road: InkRoad, sku: unknown): string {
  const letter = code.trim().toUpperCase().at(-1) ?? '';
  // The special names go first, as a letter depends on road and sku: S on road 2 is soft_white for
  // DOUBLE_UV but white for DOUBLE_UV_DTG. A letter in neither table, such as Z, ends as slot_z.
  const special = road === 2 ? specialInks[Number(sku)]?.[letter] : undefined;
  return `device.pv220.${special ?? usualInks[letter] ?? `slot_${letter.toLowerCase()}`}`;
}

export type InkIssue = 'not_in_place' | 'insufficient' | 'mismatch';

const LOW = 1;
const letterOf = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toUpperCase();

/** What is wrong with the cartridge in a slot. */
export function inkSlotIssue(slot: InkTank | undefined, color: string, type?: string): InkIssue | undefined {
  if (slot?.exist !== true) return 'not_in_place';
  // A cartridge that doesn't tell its type is judged by colour alone. The type matters because C,
  // M, Y and K occur on both roads of a DOUBLE_UV_DTG.
  const isOtherType = type && slot.inkType && letterOf(slot.inkType) !== letterOf(type);
  // Comes before the level, so a wrong cartridge that is also low is reported as a mismatch.
  if (letterOf(slot.color) !== letterOf(color) || isOtherType) return 'mismatch';
  return slot.level === LOW ? 'insufficient' : undefined;
}

export interface FoundIssue {
  road: InkRoad;
  /**
   * The expected colour, not that of the cartridge found.
   */
  color: string;
  issue: InkIssue;
}

/** What is wrong with the inks that a print mode needs. A road without an answer counts as faultless. */
export function findInkIssues(
  mode: string,
  sku: unknown,
  road1: readonly InkTank[] = [],
  road2: readonly InkTank[] = [],
): FoundIssue[] {
  return inkRoadsForMode(mode, sku).flatMap((road) => {
    const tanks = road === 1 ? road1 : road2;
    if (!tanks.length) return [];
    const { slots: expected, type } = expectedInkSlots(road, sku);
    return expected.flatMap(({ at, color }) => {
      // A list shorter than expected gives undefined here, which counts as not_in_place.
      const issue = inkSlotIssue(tanks[at], color, type);
      return issue ? [{ road, color, issue }] : [];
    });
  });
}
