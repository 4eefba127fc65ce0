/*
 * Turns the head data that a printer sends into readings by ink road, with null for a temperature
 * that can't be read, and tells whether two lists of readings differ enough to matter.
 */
import { UvSku } from '../model/hardware';
import { NO_READING_TEMP } from '../model/open-constants';
import type { PrintHead, UvInfo } from '../uv-info';

export interface HeadTempReading {
  road: number;
  displayName: 'uv' | 'dtg';
  /** Degrees Celsius; nothing when it can't be read. */
  tempC: number | null;
}

/** Two readings that differ by less are the same. */
const LEAST_CHANGE = 0.05;

export function readTemperature(value: unknown): number | null {
  const isKnown = typeof value === 'number' && Number.isFinite(value) && value !== NO_READING_TEMP;
  return isKnown ? value : null;
}

export const headReading = ({ sku }: UvInfo, road: number, temp: unknown): HeadTempReading => ({
  road,
  displayName: road === 2 && sku === UvSku.DOUBLE_UV_DTG ? 'dtg' : 'uv',
  tempC: readTemperature(temp),
});

/** Only for heads that are there. */
export function headReadings(info: UvInfo, told: unknown): HeadTempReading[] {
  // Anything but a list gives no readings. A head without `exit_state` counts as there; only false
  // removes it.
  const heads = Array.isArray(told) ? (told as (PrintHead | null)[]) : [];
  return heads
    .filter((head) => head !== null && head !== undefined && head.exit_state !== false)
    .map((head, at) => headReading(info, head!.ink_road ?? at + 1, head!.temp));
}

/**
 * Compares by position, so both lists must have the same order of roads. 30 and 30.04 are the
 * same; null equals only null.
 */
export function isSameHeat(one: readonly HeadTempReading[], other: readonly HeadTempReading[]): boolean {
  return (
    one.length === other.length &&
    one.every(({ road, tempC }, at) => {
      const { road: otherRoad, tempC: otherTemp } = other[at]!;
      if (road !== otherRoad) return false;
      if (tempC === null || otherTemp === null) return tempC === otherTemp;
      return Math.abs(tempC - otherTemp) < LEAST_CHANGE;
    })
  );
}
