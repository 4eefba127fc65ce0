import { isRecord, type PlainRecord } from '@/common/records';
import { askTwice } from '@/common/timing';
import type { HeadSelector } from '../model/hardware';
import type { InkTank } from '../uv-info';
import type { UvPrinter } from '../uv-printer';
import { isSwitchedOff } from './developer-switches';
import {
  expectedInkSlots,
  type InkRoad,
  inkColorKey,
  inkRoadsForMode,
  inkSlotIssue,
  roadsOfHead,
} from './ink-slots';
import { type LidPrinter, updateLid } from './peripherals';

/** The printer's inks, as it tells them now. */
export interface InkSupply {
  inkRoad1?: InkTank[];
  inkRoad2?: InkTank[];
  whiteStireStatus?: { active?: boolean; remainSec?: number };
}

/** Empty when the printer doesn't tell. It is asked twice, as its white ink may be full of air. */
export async function readInkSupply(ext: UvPrinter): Promise<InkSupply> {
  try {
    return (await askTwice(() => ext.apis!.getInkTank<InkSupply>())) ?? {};
  } catch (error) {
    ext.logError('[pv220][check] getInkTank error', error);
    return {};
  }
}

/** The places for cartridges on a road, with what lies in them. */
function placesOf(supply: InkSupply, road: InkRoad, sku: unknown) {
  const tanks = (road === 1 ? supply.inkRoad1 : supply.inkRoad2) ?? [];
  const { slots, type } = expectedInkSlots(road, sku);
  return slots.map(({ at, color }) => ({ tank: tanks[at], color, type }));
}

type Place = ReturnType<typeof placesOf>[number];

/** True only if the printer itself reports that. A cartridge without a report isn't judged here. */
const isAbsent = ({ tank }: Place) => tank?.exist === false;

/** True only if the printer reports another ink, which would spoil the head and its hoses. */
const isOtherInk = ({ tank, color, type }: Place) =>
  Boolean(tank?.color) &&
  inkSlotIssue(tank, color, type) === 'mismatch' &&
  !isSwitchedOff('IGNORE_DETECT_INK');

/**
 * What keeps the heads from being filled and cleaned, or a paused print from going on: a cartridge that is missing, or in the
 * place of another.
 */
export async function getInkNotInPlaceMessage(
  ext: UvPrinter,
  needed: { head: HeadSelector } | { mode: string },
): Promise<string | undefined> {
  const { formatMsg: t, deviceInfo } = ext;
  const { sku } = deviceInfo;
  const isPrint = 'mode' in needed;
  const roads = isPrint ? inkRoadsForMode(needed.mode, sku) : roadsOfHead(needed.head);
  if (!roads.length || (isPrint && isSwitchedOff('IGNORE_DETECT_INK'))) return undefined;
  const supply = await readInkSupply(ext);
  const lines = roads.flatMap((road) => {
    const entries = placesOf(supply, road, sku).flatMap((place) => {
      const fault = isAbsent(place) ? 'ink_not_in_place' : isOtherInk(place) && 'status_ink_mismatch';
      return fault ? [`${t(inkColorKey(place.color, road, sku))} ${t(`device.pv220.${fault}`)}`] : [];
    });
    return entries.length ? [`${t(`device.pv220.ink_road_${road}`)}：${entries.join('、')}`] : [];
  });
  return lines.join('\n') || undefined;
}

export async function isScanBlockedByInkNotInPlace(ext: UvPrinter, mode: string): Promise<boolean> {
  if (isSwitchedOff('IGNORE_DETECT_INK')) return false;
  const supply = await readInkSupply(ext);
  const { sku } = ext.deviceInfo;
  const road = inkRoadsForMode(mode, sku).find((each) => placesOf(supply, each, sku).some(isAbsent));
  if (road) ext.logInfo('[pv220][check] isScanBlockedByInkNotInPlace blocked', { road, mode, sku });
  return road !== undefined;
}

export type WasteFault = 'abnormal' | 'not_in_place' | 'full';

export const wasteTankMessageKeys: Readonly<Record<WasteFault, string>> = {
  abnormal: 'device.pv220.guide.waste_data_abnormal',
  not_in_place: 'device.pv220.waste_tank_not_in_place',
  full: 'device.pv220.waste_tank_full',
};

const FULL = 2;

export function wasteFaultOf(waste: unknown): WasteFault | undefined {
  if (!isRecord(waste)) return 'abnormal';
  if (waste.exist !== true) return 'not_in_place';
  return waste.level === FULL ? 'full' : undefined;
}

interface MaintenanceTanks {
  waste?: unknown;
  moisturizing?: PlainRecord[];
}

export async function readMaintenanceTanks(ext: UvPrinter): Promise<MaintenanceTanks> {
  try {
    return (await askTwice(() => ext.apis!.maintenanceTank<MaintenanceTanks | undefined>())) ?? {};
  } catch (error) {
    ext.logError('[pv220][check] maintenanceTank error', error);
    return {};
  }
}

export async function checkWasteTank(
  ext: UvPrinter,
): Promise<{ pass: true } | { pass: false; reason: WasteFault }> {
  const reason = wasteFaultOf((await readMaintenanceTanks(ext)).waste);
  return reason ? { pass: false, reason } : { pass: true };
}

/** The key of what is wrong with the waste tank. */
export async function findWasteFault(ext: UvPrinter): Promise<string | undefined> {
  const waste = await checkWasteTank(ext);
  return waste.pass ? undefined : wasteTankMessageKeys[waste.reason];
}

/** An unknown state counts as open. Also updates `deviceInfo.lid`. */
export async function isLidOpen(ext: LidPrinter): Promise<boolean> {
  await updateLid(ext);
  return ext.deviceInfo.lid !== false;
}

export const isLidOpenForScan = async (ext: UvPrinter): Promise<boolean> =>
  !isSwitchedOff('IGNORE_DETECT_LID') && isLidOpen(ext);

/** White ink is full of air while it is stirred, so it can't be printed yet. */
export async function isWhiteStirCooldownBlocking(
  ext: UvPrinter,
): Promise<{ blocked: boolean; remainSec: number }> {
  const isIgnored = isSwitchedOff('IGNORE_DETECT_WHITE_STIR_COOLDOWN');
  const { active, remainSec } = (isIgnored ? undefined : await getWhiteStireStatusFromInkTank(ext)) ?? {};
  if (active !== true) return { blocked: false, remainSec: 0 };
  const isKnown = typeof remainSec === 'number' && Number.isFinite(remainSec) && remainSec >= 0;
  return { blocked: true, remainSec: isKnown ? Math.ceil(remainSec) : 0 };
}

export const getWhiteStireStatusFromInkTank = async (ext: UvPrinter) =>
  (await readInkSupply(ext)).whiteStireStatus;
