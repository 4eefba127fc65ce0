/** The conveyor rate that a machine stores while pages show 100 %. */
const CONVEYOR_RATE = 0.7459;

interface Offset {
  x: number;
  y: number;
}

/** Reads "X1.5Y-2". Without both numbers, the offset is 0. */
function parseOffset(text: unknown): Offset {
  const [, x = 0, y = 0] = /X(-?[0-9.]+)Y(-?[0-9.]+)/.exec(String(text)) ?? [];
  return { x: Number(x), y: Number(y) };
}

/** Settings whose form in the machine differs from the one that pages show: how to convert them to the machine, and back. */
export const LR_SERIES_CALIBRATION = {
  ConveyorURate: [
    (percent: number) => String((100 / percent) * CONVEYOR_RATE),
    // Without a rate the machine would not move its belt.
    (rate: unknown) => rounded(100 / ((Number(rate) || CONVEYOR_RATE) / CONVEYOR_RATE)),
  ],
  ConveyorAngleCompensate: [String, (value: unknown) => rounded(Number(value))],
  // The x axis of the red laser points the other way.
  laserOffsetRed: [
    {},
    (text: unknown) => {
      const { x, y } = parseOffset(text);
      return { x: 0 - x, y };
    },
  ],
  laserOffsetBlue: [{}, parseOffset],
  laserOffsetUv: [{}, parseOffset],
} as const;

/** Removes the rounding errors that come from converting a value to the machine's form and back. */
const rounded = (value: number) => Number(value.toFixed(2));
