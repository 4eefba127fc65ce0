import { round3 } from './element-values';
import type { ProcessElement } from './types';

type Values = Record<string, unknown>;

export const bitmapElementDefaults = (): Values => ({
  powerMinMaxRange: [0, 100],
  bitmapEngraveMode: 'normal',
  dotDuration: 0,
  processDirection: { direct: 'leftToRight', angle: 0 },
  bitmapMode: '',
  overDist: 0,
  type: 'bitmap',
  bitmapScanMode: 'zMode',
  backlashValue: 0,
});

export const vectorElementDefaults = (): Values => ({
  planningMode: 'Default',
  tab_type: 'None',
  type: 'Vector',
});

/** Each function fills its field in a prepared element that lacks it. */
export const ElementDefaultFillers = {
  dpi(element: Values) {
    element.dpi ??= Number(element.density) * 2.54;
  },
  density(element: Values) {
    const { dpi } = element;
    element.density ??= Number(Array.isArray(dpi) ? dpi[0] : dpi) / 2.54;
  },
  bitmapMode(element: Values) {
    element.bitmapMode ??= '';
  },
  powerMinMaxRange(element: Values) {
    element.powerMinMaxRange ??= [0, element.power];
  },
  enableBreakPoint(element: Values) {
    element.enableBreakPoint ??= false;
  },
  planningMode(element: Values) {
    element.planningMode ??= 'Default';
  },
} as const;

type FilledField = keyof typeof ElementDefaultFillers;

// A later field may be derived from an earlier one.
export const BITMAP_DEFAULT_FIELDS = ['dpi', 'density', 'bitmapMode', 'powerMinMaxRange'] as const;
export const VECTOR_DEFAULT_FIELDS = ['enableBreakPoint', 'planningMode'] as const;

export function fillDefaults(element: Values, fields: readonly FilledField[]): void {
  for (const field of fields) ElementDefaultFillers[field](element);
}

// From the display's units to the manifest's. Programs print the values, so they must not keep binary rounding errors.

/** Percent to tenths of a percent. */
export const manifestPower = (percent: unknown) => round3(Number(percent) * 10);

/** mm/s to mm/min. */
export const manifestSpeed = (speed: unknown) => round3(Number(speed) * 60);

const CONVERTED_ELEMENT_FIELDS: Record<string, (value: unknown) => unknown> = {
  power: manifestPower,
  powerMinMaxRange: (range) => (range as unknown[]).map(manifestPower),
  speed: manifestSpeed,
  repeat: Number,
};

export function convertUnits(element: ProcessElement): void {
  const { bitmapMode, powerMinMaxRange: grays } = element;
  // Without the upper end of its power range, the kit would leave the photo out, or burn next to nothing.
  if (bitmapMode === 'grayscale' && grays != null && Number.isNaN(numberOf(grays[1])))
    throw new Error('power has no upper end.');
  for (const [field, convert] of Object.entries(CONVERTED_ELEMENT_FIELDS)) {
    if (element[field]) element[field] = convert(element[field]);
  }
  assertBurnable(element);
}

const FULL_POWER = 1000;
/** More passes or layers than anybody needs, and than a phone can write. */
const TOO_MANY = 1000;

/** An empty value is no number, and neither is an infinite one, which a manifest can't contain. */
const numberOf = (value: unknown) => {
  const number = Number.parseFloat(String(value));
  return Number.isFinite(number) ? number : Number.NaN;
};

/** The processing types that need a light. */
const LIGHT_TYPES: readonly unknown[] = [
  'VECTOR_CUTTING',
  'VECTOR_ENGRAVING',
  'FILL_VECTOR_ENGRAVING',
  'BITMAP_ENGRAVING',
  'RELIEF',
  'INTAGLIO',
];

/**
 * Refuses the values of a damaged design. Without a speed the light would stand still on one point. Knives have no speed.
 */
function assertBurnable(element: ProcessElement): void {
  const { bitmapMode, powerMinMaxRange, processingType, speed, repeat, sliceNumber } = element;
  // Each grey of a photo has a power of its own. Other elements may have such a range, too, but don't use it.
  const grays = (bitmapMode === 'grayscale' && powerMinMaxRange) || [];
  const needsPower = LIGHT_TYPES.includes(processingType) && grays.length === 0;
  const { power = needsPower ? undefined : 0, x, y, width, height } = element;
  const isLit = numberOf(power) !== 0;
  if ((isLit || speed !== undefined) && !(numberOf(speed) > 0))
    throw new Error('speed is no number above 0.');
  const isBeyond = grays.some((gray) => !(gray >= 0 && gray <= FULL_POWER));
  if (isBeyond || !(numberOf(power) >= 0 && numberOf(power) <= FULL_POWER))
    throw new Error('power is not between 0 and 100.');
  if ([repeat, sliceNumber].some((count) => numberOf(count) > TOO_MANY))
    throw new Error(`a part of the design is burnt more than ${TOO_MANY} times.`);
  if ([x, y, width, height].some((value) => Number.isNaN(numberOf(value))))
    throw new Error('a part of the design has no place or no size.');
}

/** An element for a printer has no power: a laser would pass over it without light, and the job count as done. */
export function assertLit({ power, processingType }: ProcessElement): void {
  if (power === undefined) throw new Error(`no laser can do ${processingType}.`);
}

/**
 * Writes the fields for tabs from the break-point settings. The preparation switches `enableBreakPoint` off on every path,
 * so callers that want tabs have to set it again.
 */
export function applyTabParams(element: ProcessElement): void {
  const withTabs = element.processingType === 'VECTOR_CUTTING' && element.enableBreakPoint;
  element.tab_num = element.breakPointCount;
  element.tab_dist = element.breakPointDistance;
  element.tab_size = element.breakPointSize;
  element.tab_S = manifestPower(element.breakPointPower);
  if (!withTabs) element.tab_type = 'None';
  else element.tab_type = element.breakPointMode === 'count' ? 'TabNum' : 'TabDist';
}
