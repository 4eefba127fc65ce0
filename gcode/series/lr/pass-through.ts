import type { LrTransformOptions } from './config';

/** The cheaper hardware of the LR390. */
export const isCostDownHardwareVersion = (version: unknown): boolean => Number(version) === 1;

interface PassThrough {
  /** How far beside its target the blue laser frames, in mm. */
  offset?: { x: number; y: number };
  /** The machine's calibration of the blue laser, relative to the app data folder. */
  calibrationPath?: string;
}

/** What the program needs to frame in the pass-through mode; undefined for all other frames. */
export function passThroughOf({
  config,
  deviceInfo,
  isWalkBorder,
}: LrTransformOptions): PassThrough | undefined {
  if (!isWalkBorder || !config.isPassThrough?.(deviceInfo)) return undefined;
  const { laserOffsetBlue, flCalibForBigBluePath } = deviceInfo;
  return {
    offset: laserOffsetBlue as PassThrough['offset'],
    calibrationPath: flCalibForBigBluePath as string | undefined,
  };
}
