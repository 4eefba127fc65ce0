import type { InkTank } from '../uv-info';

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

/** How full a cartridge is, in percent. Undefined when the printer doesn't tell. */
export function inkPercentOf({ remain_ml: left, full_ml: full }: InkTank): number | undefined {
  return isNumber(left) && isNumber(full) && full > 0 ? (left / full) * 100 : undefined;
}

function fillOf(tank: InkTank): string {
  const percent = inkPercentOf(tank);
  return percent === undefined ? 'na' : `${Math.round(percent)}%`;
}

/** The cartridges of one ink road, as a line for the log. */
export const summariseTanks = (tanks: readonly InkTank[] = []): string =>
  tanks
    .map((tank, at) => {
      const { color, remain_ml = '-', full_ml = '-', level = '-' } = tank;
      return `${color || at}:${remain_ml}/${full_ml}(${fillOf(tank)}) lv=${level}`;
    })
    .join(' | ');

/** Reads colour and type of the ink from the cartridge's serial number. What that doesn't tell is taken from `known`. */
export function withInk(tank: InkTank, known: InkTank = tank): InkTank {
  const serial = String(tank.serial ?? '');
  return {
    ...tank,
    color: serial.charAt(7) || (known.color ?? ''),
    inkType: serial.charAt(6) || (known.inkType ?? ''),
  };
}

export const isTankList = (value: unknown): value is InkTank[] => Array.isArray(value);
