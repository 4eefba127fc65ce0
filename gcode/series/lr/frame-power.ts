import { commandNumber } from '../../command-number';
import type { JobDataParser } from '../../job/data-parser';
import type { LrFraming } from './config';
import { isCostDownHardwareVersion } from './pass-through';

/** The length of the rectangle around a job, in mm. */
export function outlineLength({ boundingRect: { width, height } }: JobDataParser): number {
  return 2 * (width + height);
}

/** An LR390 frames short outlines slowly and with little power. */
export const isLongOutline = (length: number) => length > 50;

/** Frames with the power that the machine itself stores for that, in tenths of a percent. */
export const frameByDevice: LrFraming = (defaults, { framePower }) => ({
  ...defaults,
  power: commandNumber(framePower ?? 55, 'framePower') / 10,
});

export const frameByTemperature: LrFraming = ({ power }, { blueLaserTemp }) => ({
  power: mapPower(blueLaserTemp, power),
  speed: 12_000,
  mode: 'rect',
});

export const frameByLength: LrFraming = (_, { smallWalkBorderPower, largeWalkBorderPower }, length) => ({
  ...(isLongOutline(length)
    ? { power: Number(largeWalkBorderPower) / 10 || 12.5, speed: 24_000 }
    : { power: Number(smallWalkBorderPower) / 10 || 3.5, speed: 3333 }),
  mode: 'rect',
});

/** In percent. In the pass-through mode, the temperature makes no difference. */
const PASS_THROUGH_POWER = 53;

export const frameByPowerAndTemperature: LrFraming = (_, deviceInfo) => {
  const { hardwareVersion, customFramePower, blueLaserTemp } = deviceInfo;
  const power = isCostDownHardwareVersion(hardwareVersion)
    ? PASS_THROUGH_POWER
    : powerByTemp(customFramePower, blueLaserTemp) / 10;
  return { power, speed: 24_000, mode: 'rect' };
};

// The blue laser needs more power when it is cold.

/** LR360: the power setting from 1 to 10 in percent, raised by the temperature in °C. */
export function mapPower(temperature: unknown, power: number): number {
  const degrees = temperatureOf(temperature) ?? -1;
  const low = degrees >= 0 && degrees < 20 ? 4 : 3;
  const high = 6;
  return Number(((power * (high - low)) / 10 + low).toFixed(2));
}

/** LR390-CLASS-4: tenths of a percent. */
export function powerByTemp(power: unknown, temperature: unknown): number {
  const base = Number(power) || 125;
  const degrees = Math.floor(temperatureOf(temperature) ?? 0);
  if (degrees < 32) return base;
  return degrees > 42 ? base + 10 : base + (degrees - 32);
}

function temperatureOf(value: unknown): number | undefined {
  const degrees = value == null ? Number.NaN : Number(value);
  return Number.isNaN(degrees) ? undefined : degrees;
}
