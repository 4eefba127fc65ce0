interface Accelerations {
  vectorAccel: number;
  bitmapAccel: number;
  thresholdAngle: number;
}

interface ModelOptions {
  /** The accelerations for estimating the running time: with the rotary attachment, the laser of 2 W, and all else. */
  time: { cylinder: Accelerations; lowPower: Accelerations; other: Accelerations };
  /** The distance from the laser to the red cross along X, in mm. */
  crossX: number;
  /** The power that a laser of 40 W needs to be a pointer, from its set power. */
  lowLight: (power: number) => number;
}

const framing = (power: number) => ({
  power: { min: 1, max: 10, default: power, enable: true },
  speed: { min: 80, max: 180, default: 160, enable: true },
  enable: true,
});

/** How the models of the series run jobs; speeds are in mm/s, and numbers as keys are powers in watts. */
export function calderProcess({ time, crossX, lowLight }: ModelOptions) {
  const beside = { x: crossX, y: 0 };
  return {
    canStopWalkBorder: true,
    walkBorder: {
      default: { ...framing(3), power: { min: 1, max: 10, default: 3, enable: false } },
      5: framing(3),
      10: framing(3),
      20: framing(2),
      40: framing(5),
    },
    buildParams: {
      delta: 0.1,
      neg_sign: 0,
      swap_xy: 0,
      enableRelative: false,
      accel: { defaultValue: 2500, list: [{ key: 2, value: 500 }] },
      overScanRequired: true,
      rollerMultiple: 0.6,
    },
    timeConfig(mode: string, power: unknown) {
      if (mode === 'LASER_CYLINDER') return time.cylinder;
      return power === 2 ? time.lowPower : time.other;
    },
    powerMapOffset: { 0: beside, 5: beside, 10: beside, 20: beside, 40: { x: 0, y: 21 } },
    extendDirection: { LASER_CYLINDER: 'bottom' },
    showOverTemperature: { 2: true },
    showLowLight: { 2: false },
    lowLightPower: { 40: { value: 5, formula: lowLight }, 20: { value: 2 } },
  };
}
