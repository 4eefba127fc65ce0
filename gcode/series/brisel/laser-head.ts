/*
 * Picks out of the device info and the series configuration what depends on the laser module: its
 * resting place, the offset of its red cross and its air. `redCrossOffsetOf` accepts the undefined
 * result of `laserHeadPositionOf`, so the two can be chained without a check.
 */
import { commandNumber } from '../../command-number';
import { airAssistValues } from '../../job/accessories';
import type { DeviceInfo } from '../../strategies/transforms';
import type { BriselGcodeConfig, LaserHeadPosition } from './config';

interface Point {
  x: number;
  y: number;
}

const DEFAULT_POWER = 2;

/** Where the machine has its laser when it rests. */
export function laserPositionOf({ laserPosition }: DeviceInfo): Point | undefined {
  if (!laserPosition) return undefined;
  const { x, y } = laserPosition as Partial<Point>;
  return { x: commandNumber(x, 'laserPosition'), y: commandNumber(y, 'laserPosition') };
}

export function laserHeadPositionOf(
  { POSITION_IN_LASER_HEAD }: BriselGcodeConfig,
  power: unknown,
): LaserHeadPosition | undefined {
  // A missing power or 0 counts as 2 W. The comparison is strict: the text '10' doesn't find the
  // entry for 10, and the red cross then gets its fallback offset.
  return POSITION_IN_LASER_HEAD.find((position) => position.power === (power || DEFAULT_POWER));
}

/** From the laser to the red cross, by which the user places a job. */
export function redCrossOffsetOf(position?: LaserHeadPosition): Point {
  if (!position) return { x: 0, y: 21.8 };
  const { RED_CROSS, LASER_FOCUS } = position;
  return { x: RED_CROSS.x - LASER_FOCUS.x, y: RED_CROSS.y - LASER_FOCUS.y };
}

export const isLowPower = ({ LOW_POWER_LASER_LIST }: BriselGcodeConfig, { power }: DeviceInfo) =>
  LOW_POWER_LASER_LIST.includes(power as number);

/** The air for cutting and for everything else; absent without an air assist. */
export function airAssistOf(
  config: BriselGcodeConfig,
  deviceInfo: DeviceInfo,
): { cut?: number; score?: number } {
  const { hardWareAirAssist, airPumpV2, airAssistConfig, airAssistConfigV2 } = deviceInfo;
  // A low-power module can use neither kind of air assist, even if the device reports one.
  const isStrong = !isLowPower(config, deviceInfo);
  // The pump decides which settings count, even when only the other ones are filled.
  const settings = (airPumpV2 ? airAssistConfigV2 : airAssistConfig) ?? {};
  const [cut, score] = airAssistValues(config, {
    ...(settings as { score?: number; cut?: number }),
    hardwareUsable: Boolean(hardWareAirAssist) && isStrong,
    v2Usable: Boolean(airPumpV2) && isStrong,
  });
  return { cut, score };
}
