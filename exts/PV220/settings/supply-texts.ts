import type { Translate } from '@/ext-framework/contract/app-context';
import { inkPercentOf } from '../api/ink-summary';
import { expectedInkSlots, type InkRoad, inkColorKey, inkSlotIssue } from '../checks/ink-slots';
import { type WasteFault, wasteFaultOf } from '../checks/supplies';
import { UvSku } from '../model/hardware';
import { LOW_INK_LEVEL_VALUE, LOW_INK_PERCENT } from '../model/open-constants';
import type { InkTank, UvInfo } from '../uv-info';

const key = (name: string) => `device.pv220.${name}`;
export const UNKNOWN = key('status_unknown');

// Ink.

const NORMAL = key('status_ink_normal');
/** The level at which the printer itself calls a cartridge slightly low. */
const SLIGHTLY_LOW = 3;

function isSlightlyLow(slot: InkTank): boolean {
  const percent = inkPercentOf(slot);
  if (percent !== undefined) return percent < LOW_INK_PERCENT;
  const value = Number(slot.level_value);
  return slot.level === SLIGHTLY_LOW || (value > 0 && value < LOW_INK_LEVEL_VALUE);
}

/** `status` is what is wrong with the cartridge in the slot, or "ok". */
export function inkStatusKey(status: string, slot: InkTank = {}): string {
  if (status === 'insufficient') return key('status_ink_insufficient');
  if (status !== 'ok') return key('status_ink_missing');
  return isSlightlyLow(slot) ? key('status_ink_slightly_low') : NORMAL;
}

/** One word when all cartridges are alike, else a line for each fault. */
export function inkRoadText(t: Translate, road: InkRoad, { sku, inkRoad1, inkRoad2 }: UvInfo): string {
  const tanks = (road === 1 ? inkRoad1 : inkRoad2) ?? [];
  const { slots, type } = expectedInkSlots(road, sku);
  if (!tanks.length || !slots.length) return t(UNKNOWN);
  const inks = new Map<string, string[]>();
  for (const { at, color } of slots) {
    const status = inkStatusKey(inkSlotIssue(tanks[at], color, type) ?? 'ok', tanks[at]);
    inks.set(status, [...(inks.get(status) ?? []), t(inkColorKey(color, road, sku))]);
  }
  if (inks.size === 1) return t([...inks.keys()][0]!);
  inks.delete(NORMAL);
  return [...inks].map(([status, names]) => `${t(status)}: ${names.join(', ')}`).join('\n');
}

// Liquids for the care of the heads.

const moistLevels: Readonly<Record<number, string>> = {
  1: key('status_moist_insufficient'),
  2: key('status_moist_missing'),
};

/** The state of a head's tank. `index` 1 is the second head. */
export function moisturizerText(
  index: number,
  moisturizing: UvInfo['moisturizing'],
  sku: unknown,
  t: Translate,
): string {
  if (index === 1 && sku === UvSku.SINGLE_UV) return '--';
  const tank = Array.isArray(moisturizing) ? moisturizing[index] : undefined;
  if (tank?.exist !== true) return t(key('status_moist_missing'));
  return t(moistLevels[Number(tank.level)] ?? key('status_moist_normal'));
}

const wasteKeys: Readonly<Record<WasteFault, string>> = {
  abnormal: UNKNOWN,
  not_in_place: key('status_waste_missing'),
  full: key('status_waste_full'),
};

export function wasteKey(waste: unknown): string {
  const fault = wasteFaultOf(waste);
  return fault ? wasteKeys[fault] : key('status_waste_normal');
}

/** The printer only tells whether there is a filter. */
export function filterKey(filter: unknown): string {
  if (filter === undefined || filter === null) return UNKNOWN;
  return key(filter === true || filter === 1 ? 'status_filter_normal' : 'not_in_place');
}
