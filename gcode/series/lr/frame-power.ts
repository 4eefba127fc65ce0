// How strongly the models frame. The blue laser needs more power when it is cold.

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
