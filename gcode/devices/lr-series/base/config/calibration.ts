/** A machine's own conveyor rate: what it keeps while pages show 100 %. */
const CONVEYOR_RATE = 0.7459;

interface Offset {
  x: number;
  y: number;
}

/** Reads "X1.5Y-2"; without both numbers there is no offset. */
function parseOffset(text: unknown): Offset {
  const [, x = 0, y = 0] = /X(-?[0-9.]+)Y(-?[0-9.]+)/.exec(String(text)) ?? [];
  return { x: Number(x), y: Number(y) };
}

/** Settings of the machine whose stored form differs from the one that pages show: to the machine and from it. */
export const LR_SERIES_CALIBRATION = {
  ConveyorURate: [
    (percent: number) => String((100 / percent) * CONVEYOR_RATE),
    // A machine without a rate would not move its belt.
    (rate: unknown) => rounded(100 / ((Number(rate) || CONVEYOR_RATE) / CONVEYOR_RATE)),
  ],
  ConveyorAngleCompensate: [String, (value: unknown) => rounded(Number(value))],
  // The red laser's first axis points the other way.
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

/** Without what the way to the machine and back adds behind the point. */
const rounded = (value: number) => Number(value.toFixed(2));
