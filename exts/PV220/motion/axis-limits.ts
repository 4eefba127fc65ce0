/*
 * Tells how far an axis may go, given the plate and the rotary attachment in the printer. Where
 * either is unknown, the DTG plate and a mounted attachment are assumed.
 */
import { hasRotary } from '../checks/plates';
import { PalletKind } from '../model/hardware';
import { AxisLimits } from '../model/limits';
import { ROTARY_Y_MAX, Y_TRAVEL } from '../model/open-constants';
import type { UvInfo } from '../uv-info';
import type { Axis } from './motion-error';

/** In mm. */
export interface Limits {
  min: number;
  max: number;
}

const { X_AXIS, Z_AXIS } = AxisLimits;
const travel: Readonly<Record<Axis, Limits>> = {
  x: X_AXIS,
  y: Y_TRAVEL,
  z: { min: Z_AXIS.min, max: Z_AXIS.max },
};

/** Some plates and attachments leave less room. */
const byPallet: Readonly<Partial<Record<PalletKind, Partial<Record<Axis, Limits>>>>> = {
  [PalletKind.DTG]: { z: { min: Z_AXIS.min, max: Z_AXIS.maxDTGLiftHeight } },
};
const withRotary: Partial<Record<Axis, Limits>> = { y: { min: 0, max: ROTARY_Y_MAX } };

export function axisLimitsFor(axis: Axis, pallet: PalletKind, isRotaryIn: boolean): Limits {
  // The first match replaces the others, nothing is intersected: the attachment comes before the
  // plate, the plate before the plain travel. With the attachment in, y runs from 0 to 350 instead
  // of -100 to 600, while z still follows the plate.
  return (isRotaryIn && withRotary[axis]) || (byPallet[pallet]?.[axis] ?? travel[axis]);
}

/** What the printer has not told yet may be in the way. */
export function currentAxisLimits(axis: Axis, info: UvInfo): Limits {
  const { pallet = PalletKind.DTG } = info;
  return axisLimitsFor(axis, pallet, hasRotary(info) ?? true);
}
