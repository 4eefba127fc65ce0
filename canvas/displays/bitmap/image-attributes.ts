/*
 * Checks records of picture adjustments, tells which kind of processing the changes call for, and
 * lists the pixel operations for a complete set of attributes. A record first passes through the
 * checks, which leave only valid values that differ from the current ones. These changes and the
 * current attributes then decide the update types, so the current ones must not have taken in the
 * changes yet. Nothing is remembered between calls.
 */
import { copyData, isSameData } from '@/common/plain-data';
import { isRecord, mergeRecords, type PlainRecord } from '@/common/records';
import { defaultImageAdjust } from '../../vocab/defaults';
import type { EngravingTarget } from './effects/auto-strength';
import type { ImageOperation } from './effects/image-effects';

/** How a picture is adjusted. The effects are in the order in which they are applied. */
export type ImageAttributes = {
  grayValue: [low: number, high: number];
  /**
   * Neutral at 50, unlike the five numbers below, which are neutral at 0.
   */
  sharpness: number;
  brightness: number;
  contrast: number;
  saturation: number;
  temperature: number;
  tone: number;
  colorInverted: boolean;
  isGray: boolean;
  /** 0 is off, 1 to 100 is the user's strength, and above that it is chosen automatically. */
  autoStrength: number;
  filterList: string[];
  /**
   * Settings by effect name. An effect can have settings here without being in the list, and then
   * they yield no operation.
   */
  filterAttrsMap: Record<string, PlainRecord>;
  currentUrl: string;
};

/**
 * Builds new objects on each call and spreads the gray range, so changing one result leaves the
 * defaults and other results alone.
 */
export const neutralImageAttributes = (): ImageAttributes => ({
  grayValue: [...defaultImageAdjust.GRAY_VALUE],
  sharpness: defaultImageAdjust.SHARPNESS,
  brightness: defaultImageAdjust.BRIGHTNESS,
  contrast: defaultImageAdjust.CONTRAST,
  saturation: defaultImageAdjust.SATURATION,
  temperature: defaultImageAdjust.TEMPERATURE,
  tone: defaultImageAdjust.TONE,
  colorInverted: defaultImageAdjust.COLOR_INVERTED,
  isGray: defaultImageAdjust.IS_GRAY,
  autoStrength: defaultImageAdjust.AUTO_STRENGTH,
  filterList: [],
  filterAttrsMap: {
    emboss: { strength: 5 },
    halftone: { radius: 4, angle: 45 },
    binary: { threshold: 128 },
    sketch: { strength: 2 },
  },
  currentUrl: '',
});

/** "imageData" recomputes the pixels, "filter" sets the shaders. */
export type ProcessType = 'imageData' | 'filter';

/**
 * NaN and the infinities are refused, and so are numbers written as text, such as '5'.
 */
const isNumber = (value: unknown) => typeof value === 'number' && Number.isFinite(value);
const isText = (value: unknown) => typeof value === 'string';
const isFlag = (value: unknown) => typeof value === 'boolean';

/**
 * The mapped type makes the compiler demand a check for each new attribute. The effects' settings
 * are left out, as they are checked field by field.
 */
const IS_VALID: { [Name in Exclude<keyof ImageAttributes, 'filterAttrsMap'>]: (value: unknown) => boolean } =
  {
    grayValue: (value) => Array.isArray(value) && value.length === 2 && value.every(isNumber),
    sharpness: isNumber,
    brightness: isNumber,
    contrast: isNumber,
    saturation: isNumber,
    temperature: isNumber,
    tone: isNumber,
    colorInverted: isFlag,
    isGray: isFlag,
    autoStrength: isNumber,
    filterList: (value) => Array.isArray(value) && value.every(isText),
    currentUrl: isText,
  };

/** The settings that a record may have for each effect. */
const EFFECT_FIELDS: Record<string, readonly string[]> = {
  halftone: ['radius', 'angle'],
  emboss: ['strength'],
  binary: ['threshold'],
  sketch: ['strength'],
};

/** The attributes of the record that are valid and differ from the current ones. */
export function pickValidChangedProcessAttrs(
  record: PlainRecord,
  current: ImageAttributes,
): Partial<ImageAttributes> {
  const changes: PlainRecord = {};
  for (const [name, isValid] of Object.entries(IS_VALID)) {
    // A missing attribute is undefined, which fails each check, so a record may hold just some of
    // them.
    const value = record[name];
    if (isValid(value) && !isSameData(value, current[name as keyof ImageAttributes])) {
      changes[name] = copyData(value);
    }
  }
  const filterAttrsMap = changedEffectFields(record.filterAttrsMap, current.filterAttrsMap);
  return filterAttrsMap ? { ...changes, filterAttrsMap } : changes;
}

/**
 * Merges the valid, changed fields into the current settings. With a current halftone of radius 4
 * and angle 45, a given radius of 6 and angle of 45 leave only the radius as a change. Undefined
 * if nothing changed, so that the caller can omit the attribute.
 */
function changedEffectFields(
  given: unknown,
  current: ImageAttributes['filterAttrsMap'],
): ImageAttributes['filterAttrsMap'] | undefined {
  if (!isRecord(given)) return undefined;
  const changes = Object.entries(EFFECT_FIELDS).flatMap(([effect, fields]) => {
    const values = given[effect];
    if (!isRecord(values)) return [];
    const changed = fields.filter(
      (field) => isNumber(values[field]) && values[field] !== current[effect]?.[field],
    );
    return changed.length > 0
      ? [[effect, Object.fromEntries(changed.map((field) => [field, values[field]]))]]
      : [];
  });
  return changes.length > 0
    ? (mergeRecords(current, Object.fromEntries(changes)) as ImageAttributes['filterAttrsMap'])
    : undefined;
}

const processOf = (effect: string): ProcessType => (effect === 'dot' ? 'filter' : 'imageData');

/** What has to be updated after the changes. */
export function resolveUpdateProcessTypes(
  { filterList, filterAttrsMap, currentUrl: _url, ...adjustments }: Partial<ImageAttributes>,
  current: ImageAttributes,
): Set<ProcessType> {
  const types = new Set<ProcessType>();
  // The address was taken out above, so a new address alone asks for no update.
  if (Object.keys(adjustments).length > 0) types.add('imageData');
  // The old list counts too, as an effect that was removed must also disappear from the picture.
  // Going from 'dot' to 'sketch' needs both types.
  if (filterList) for (const effect of [...filterList, ...current.filterList]) types.add(processOf(effect));
  const effects = filterList ?? current.filterList;
  // Compares with the settings before the change. Only effects in the list that will be in force
  // are looked at, so a new radius for an unused halftone updates nothing.
  const isChanged = (effect: string) => !isSameData(filterAttrsMap?.[effect], current.filterAttrsMap[effect]);
  if (filterAttrsMap) for (const effect of effects.filter(isChanged)) types.add(processOf(effect));
  return types;
}

/** Converts a strength from 1 to 100 to a gamma, and back. */
const gammaOfStrength = (strength: number) => 0.1 + (2.9 * (strength - 1)) / 99;
/**
 * Rounds to a whole strength: a gamma of 1 gives 31.7 and so 32, which converts back to about
 * 1.008.
 */
export const strengthOfGamma = (gamma: number) => Math.round(((gamma - 0.1) / 2.9) * 99 + 1);

/** The operations on the picture's pixels. Neutral values need none. */
export function imageOperations(attributes: ImageAttributes, target: EngravingTarget = {}): ImageOperation[] {
  const { autoStrength, isGray, grayValue, colorInverted, sharpness, filterList, filterAttrsMap } =
    attributes;
  const operations: ImageOperation[] = [];
  if (autoStrength !== 0) {
    // A strength of 50 gives a gamma of about 1.54. Above 100 the gamma stays undefined, which
    // marks the automatic choice.
    const gamma = autoStrength <= 100 ? gammaOfStrength(autoStrength) : undefined;
    // The gamma comes after the spread, so it also replaces one in the target when it is
    // undefined.
    operations.push({ name: 'autoStrength', value: { ...target, gamma } });
  }
  if (isGray) operations.push({ name: 'grayValue', value: grayValue });
  if (colorInverted) operations.push({ name: 'colorInverted', value: true });
  if (sharpness !== 50) operations.push({ name: 'sharpness', value: sharpness });
  for (const name of ['brightness', 'contrast', 'saturation', 'temperature', 'tone'] as const) {
    if (attributes[name] !== 0) operations.push({ name, value: attributes[name] });
  }
  for (const effect of filterList) {
    // The prefix covers a family of effects, so the full name goes along as the value to tell them
    // apart. Names that match neither branch, such as 'dot', add no pixel operation.
    if (effect.startsWith('comic')) operations.push({ name: 'comic', value: effect });
    else if (Object.hasOwn(EFFECT_FIELDS, effect)) {
      operations.push({ name: effect as 'emboss', value: filterAttrsMap[effect] ?? {} });
    }
  }
  return operations;
}
