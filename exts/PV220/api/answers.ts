import { isRecord, type PlainRecord } from '@/common/records';
import { normalizeFirmwareVersion } from '@/ext-framework/firmware/package-versions';
import { SECONDS_PER_HOUR } from '../model/limits';
import type { InkTank } from '../uv-info';
import { isTankList, withInk } from './ink-summary';

const toHours = (seconds: unknown) => (Number(seconds) / SECONDS_PER_HOUR).toFixed(1);

const ifKnown = (name: string, value: number) => (Number.isFinite(value) ? { [name]: value } : {});

const NUMBER = /^-?\d+(\.\d+)?$/;

/**
 * Firmware may write numbers as texts. Unconverted, a hot or sleeping head or a full tank would pass for one that is ready.
 */
export function readNumbers<T>(value: T): T;
export function readNumbers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(readNumbers);
  if (isRecord(value)) {
    return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, readNumbers(field)]));
  }
  return typeof value === 'string' && NUMBER.test(value) ? Number(value) : value;
}

const lengthOf = (value: unknown) => (typeof value === 'number' ? value : Number.NaN);
/** Null, an empty text and 0 are no usable gaps: the plate would be pressed against the heads. */
const gapOf = (value: unknown) => (Number(value) > 0 ? lengthOf(value) : Number.NaN);

/** How far above the measured height the plate is lifted for a print and for a scan. */
export function readOffsets(config: PlainRecord): PlainRecord {
  const { linearToHeadDistance, bestPrintHeight, bestScanHeight } = config;
  const distance = lengthOf(linearToHeadDistance);
  return {
    ...ifKnown('zValueOffset', distance - gapOf(bestPrintHeight)),
    ...ifKnown('scanHeightOffset', distance - gapOf(bestScanHeight ?? bestPrintHeight)),
  };
}

/** Adds the plate's offsets for prints and scans, and the working times in hours. */
export function readBaseConfig(answer: PlainRecord): PlainRecord {
  const config = readNumbers(answer);
  return {
    ...config,
    ...readOffsets(config),
    timeModeWorking: toHours(config.processTotalTime),
    standbyTime: toHours(config.standbyTime),
  };
}

/** Where a power loss has interrupted a print. Without its pass, the print would begin again on top of what is printed. */
export function readInterrupted(answer?: PlainRecord): PlainRecord | undefined {
  if (!answer?.id) return answer;
  const { powerDownPass = null, powerDownFinishDotCurPass } = answer;
  const place = readNumbers({ powerDownPass, powerDownFinishDotCurPass });
  if (Object.values(place).some((value) => value !== undefined && typeof value !== 'number'))
    throw new Error('the printer does not tell where the print has stopped');
  return { ...answer, ...place };
}

export const readStatistics = (answer: PlainRecord): PlainRecord => ({
  ...answer,
  timeModeWorking: toHours(answer.processTotalTime),
  timeSystemWork: toHours(answer.timeSystemWork),
  numWorking: Number(answer.numOfflineWorking) + Number(answer.numOnlineWorking),
});

export const readWifi = (answer?: { ip?: string; mac_addr?: string }) => ({
  ip: answer?.ip ?? '',
  mac: answer?.mac_addr ?? '',
});

export const readVersion = (answer?: { firmware?: { version?: unknown } }): string =>
  normalizeFirmwareVersion(String(answer?.firmware?.version ?? '')) ?? '';

interface InkAnswer {
  inkRoad1?: InkTank[];
  inkRoad2?: InkTank[];
  whiteStireStatus?: unknown;
}

/** Only lists of tanks are read as such; other values are passed on. */
export function readInkTanks(answer: InkAnswer): InkAnswer {
  const roads = Object.fromEntries(
    (['inkRoad1', 'inkRoad2'] as const).flatMap((road) => {
      const tanks = answer[road];
      // The serial number may be all digits, but stays a text: single characters of it name the ink.
      const read = (tank: InkTank) => withInk({ ...readNumbers(tank), serial: tank.serial }, {});
      return isTankList(tanks) ? [[road, tanks.map(read)]] : [];
    }),
  );
  return { ...readNumbers(answer), ...roads };
}

/** How far the burning of an accessory's firmware has come. */
export const readBurnProgress = (answer?: PlainRecord) =>
  isRecord(answer) &&
  Object.keys(answer).length > 0 && {
    curr_progress: Number(answer.curr_progress),
    total_progress: Number(answer.total_progress),
  };
