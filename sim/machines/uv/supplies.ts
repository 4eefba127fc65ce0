/*
 * Turns the switches of the simulated printer into its reports on ink and maintenance tanks. The
 * functions keep no state: each call builds its answer anew from the switches it gets. inkSupply
 * picks the ink set by sku and has tanksOf expand the set's letters into tanks.
 */
import { UvSku } from '@/exts/PV220/model/hardware';

const FULL_ML = 500;
const LOW = 1;
const WASTE_FULL = 2;

/** The ink sets, with the letters by which the serial numbers of their supplies name them. */
const roads = {
  uv: { type: 'U', colors: 'CMYKVW' },
  [UvSku.DOUBLE_UV]: { type: 'U', colors: 'HRS DD' },
  [UvSku.DOUBLE_UV_DTG]: { type: 'D', colors: 'CMYKSS' },
} as const;

export interface SupplySwitches {
  sku: number;
  inkLevel: number;
  cyanMissing: boolean;
  wasteFull: boolean;
  wasteMissing: boolean;
  /** Seconds for which white ink is still stirred. */
  whiteStirring: number;
  filter: boolean;
}

/**
 * One tank per letter, numbered by position so that repeated letters keep distinct serials. An
 * inkLevel of 9 gives 45 ml and the level LOW, while 10 gives 50 ml and the level 0.
 */
function tanksOf({ type, colors }: { type: string; colors: string }, switches: SupplySwitches) {
  const { inkLevel, cyanMissing } = switches;
  return [...colors].map((color, at) => ({
    serial: `PVINK0${type}${color}${at}`,
    exist: !(cyanMissing && color === 'C'),
    level: inkLevel < 10 ? LOW : 0,
    remain_ml: Math.round((FULL_ML * inkLevel) / 100),
    full_ml: FULL_ML,
  }));
}

export function inkSupply(switches: SupplySwitches) {
  const { sku, whiteStirring } = switches;
  const second = sku === UvSku.DOUBLE_UV || sku === UvSku.DOUBLE_UV_DTG ? roads[sku] : undefined;
  return {
    inkRoad1: tanksOf(roads.uv, switches),
    inkRoad2: second ? tanksOf(second, switches) : [],
    whiteStireStatus: { active: whiteStirring > 0, remainSec: whiteStirring },
  };
}

export const maintenanceTanks = ({ wasteFull, wasteMissing }: SupplySwitches) => ({
  waste: { exist: !wasteMissing, level: wasteFull ? WASTE_FULL : 0 },
  moisturizing: [
    { index: 0, exist: true, level: 0 },
    { index: 1, exist: true, level: 0 },
  ],
});
