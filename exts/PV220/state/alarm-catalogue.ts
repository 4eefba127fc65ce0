import type { PlainRecord } from '@/common/records';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import { expectedInkSlots, type InkRoad, inkColorKey } from '../checks/ink-slots';

/** Warnings about what is used up or has to be replaced, and the stem of their texts on the native screens. */
const consumableKinds = {
  InkInsufficient: 'ink_insufficient',
  InkLow: 'ink_low',
  InkAbsent: 'ink_absent',
  InkMismatch: 'ink_mismatch',
  InkRemoved: 'ink_removed',
  MoistInsufficient: 'moist_insufficient',
  MoistLow: 'moist_low',
  MoistAbsent: 'moist_absent',
  MoistMismatch: 'moist_mismatch',
  HeadOffline: 'head_offline',
} as const;
export type ConsumableWarning = keyof typeof consumableKinds | 'NoName';
export type ConsumableGroup = 'ink' | 'moist' | 'head';

/** The native screens have their own texts, in whose keys `_` joins the names. */
const nativeKey = (name: string) => `device_pv220_${name}`;

export function consumableWarningKeys(
  kind: string,
  code: number,
): { titleKey: string; contentKey: string } | undefined {
  if (kind === 'NoName') return { titleKey: nativeKey(`${code}`), contentKey: nativeKey(`${code}_content`) };
  if (!Object.hasOwn(consumableKinds, kind)) return undefined;
  const { [kind as keyof typeof consumableKinds]: base } = consumableKinds;
  return { titleKey: nativeKey(`${base}_title`), contentKey: nativeKey(`${base}_content`) };
}

interface Segment {
  from: number;
  to: number;
  kind: ConsumableWarning;
  group: ConsumableGroup;
}

/** The printer numbers the cartridges of both roads one after another. */
const segments: readonly Segment[] = [
  { from: 5100, to: 5111, kind: 'InkInsufficient', group: 'ink' },
  { from: 5112, to: 5123, kind: 'InkLow', group: 'ink' },
  { from: 5130, to: 5141, kind: 'InkAbsent', group: 'ink' },
  { from: 5009, to: 5009, kind: 'InkMismatch', group: 'ink' },
  { from: 5050, to: 5050, kind: 'InkRemoved', group: 'ink' },
  { from: 5124, to: 5125, kind: 'MoistInsufficient', group: 'moist' },
  { from: 5126, to: 5127, kind: 'MoistLow', group: 'moist' },
  { from: 5128, to: 5129, kind: 'MoistAbsent', group: 'moist' },
  { from: 5010, to: 5010, kind: 'MoistMismatch', group: 'moist' },
  { from: 5011, to: 5011, kind: 'HeadOffline', group: 'head' },
];

export const segmentOf = (code: number): Segment | undefined =>
  segments.find(({ from, to }) => code >= from && code <= to);

/**
 * Alarms about an axis that has lost its place, for example because somebody has pushed the head. Their texts say that
 * confirming them resets the axis.
 */
export const isAxisAlarm = (code: string): boolean => ['5005', '5031'].includes(code);

/** The printer's own alarms have numbers. Those of its purifier have names, and begin and end by other reports. */
export const isPrinterAlarm = ({ code }: Pick<DeviceException, 'code'>): boolean => /^-?\d+$/.test(code);

/** After these the printer needs a repair before it works again, so they must not be silenced. */
const lasting = [1002, 1003, 1008, 1009, 5001, 5002, 5003, 5004, 5005, 5006, 5007, 5008, 5011, 5031];
export const canBeIgnored = (code: number): boolean => !lasting.includes(code);

// The cartridge or head that an alarm is about.

const inkWords = ['cyan', 'magenta', 'yellow', 'black', 'varnish', 'white'];

function nameInMessage(group: ConsumableGroup, message: string): string | undefined {
  if (group === 'ink') {
    // Such a message names the inks of several models, as in "Fluorescent Red / DTG Magenta".
    if (message.includes('/')) return undefined;
    const word = message.toLowerCase().match(new RegExp(`\\b(${inkWords.join('|')})\\b`))?.[1];
    return word && nativeKey(word);
  }
  const place = message.match(/\b(?:head|path|road|channel)\s*([12])\b/i)?.[1];
  return place && nativeKey(group === 'moist' ? `moisturizing_head_${place}` : `printhead_${place}`);
}

const SLOTS = 6;

function nameOfCode(group: ConsumableGroup, code: number, sku: unknown): string | undefined {
  const segment = segmentOf(code);
  if (!segment || segment.from === segment.to) return undefined;
  const place = code - segment.from;
  if (group === 'moist') return nativeKey(`moisturizing_head_${place + 1}`);
  const road: InkRoad = place < SLOTS ? 1 : 2;
  const slot = expectedInkSlots(road, sku).slots.find(({ at }) => at === place % SLOTS);
  return slot && inkColorKey(slot.color, road, sku).replaceAll('.', '_');
}

const groupNames: Readonly<Record<ConsumableGroup, string>> = {
  ink: 'ink_cartridge',
  moist: 'moisturizing_cartridge',
  head: 'printhead',
};

/** The most precise name that is known. */
export function resolveAlarmNameKey(
  group: ConsumableGroup,
  code: number,
  message: string,
  sku: unknown,
): { nameKey: string; level: 'L1' | 'L2' | 'L3' | 'L4' } {
  const told = nameInMessage(group, message);
  const byCode = group === 'head' ? undefined : nameOfCode(group, code, sku);
  // The message may say only yellow for fluorescent yellow, or white for soft white. The user would exchange the wrong
  // cartridge.
  const isHalf = told && byCode !== told && byCode?.endsWith(told.slice(told.lastIndexOf('_')));
  if (told && !isHalf) return { nameKey: told, level: 'L1' };
  if (byCode) return { nameKey: byCode, level: 'L2' };
  const text = message.trim();
  return text ? { nameKey: text, level: 'L4' } : { nameKey: nativeKey(groupNames[group]), level: 'L3' };
}

/** Reads the printer's message about a head that is too hot, such as "head 1 temp 46.5 threshold 45". */
export function readOverheat(message: string): PlainRecord & {
  head?: number;
  temp?: number;
  threshold?: number;
} {
  const read = (name: string) => {
    const found = message.match(new RegExp(`${name}[a-z]*\\W*(-?\\d+(?:\\.\\d+)?)`, 'i'))?.[1];
    return found === undefined ? {} : { [name]: Number(found) };
  };
  return { ...read('head'), ...read('temp'), ...read('threshold') };
}
