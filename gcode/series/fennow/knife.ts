import { commandNumber } from '../../command-number';
import type { ProcessElement } from '../../job/types';
import type { FennowGcodeConfig } from './config';

const KNIFE_MODES = ['KNIFE_CUT', 'PRINTER_KNIFE_CUT'];

export const isKnifeMode = (mode: string) => KNIFE_MODES.includes(mode);

/** Where the knife stands above the bed when it is lifted, in mm. */
const LIFTED = -3;

/** Sets the fields that the kit's knife function needs. */
export function setKnifeFields(element: ProcessElement, config: FennowGcodeConfig): void {
  const cutPressure = knifePressureToZ(commandNumber(element.cutPressure, 'cutPressure'));
  Object.assign(element, {
    angleOffset: config.ANGLE_OFFSET,
    closeOffset: config.CLOSE_OFFSET,
    angleThreshold: config.ANGLE_THRESHOLD,
    cutPressure,
    empty_Z: LIFTED,
    test_z: cutPressure,
  });
}

/** The depth at which the spring of the knife presses as hard as the setting says, from 45 to 360. */
export function knifePressureToZ(pressure: number): number {
  let travel = 0;
  if (pressure >= 45 && pressure < 100) travel = (pressure + 204.83) / 11.873;
  else if (pressure >= 100 && pressure <= 360) travel = (pressure + 1530.8) / 65.186;
  return Number((travel - 21).toFixed(1));
}
