/*
 * Looks for an element that the user has apparently left at the model's defaults, so that a tip
 * can be shown before processing. The elements are gone through in order, and the first hit ends
 * the search. For each one the processing type decides which parameter is compared: the power
 * range for undithered bitmaps, otherwise a single value from `ownParameters` or the power. The
 * answer carries the message key and the value found.
 */
import { isDithered } from '@/gcode/job/element-values';
import type { ElementGroup } from '@/gcode/job/types';
import type { ElementDefaults } from '../../contract/ext';
import type { ProcessingType, ProcessMode } from '../../contract/processing';
import type { ProcessingParams } from '../../contract/project-data';

export interface DefaultElementTip {
  /** A message key. Empty when every element has parameters of its own. */
  tips: string;
  /** The value that is still the default. */
  data: unknown;
}

const CUT_TIP = 'device.process.before_process_default_data_cut_tips';
const PRESSURE_TIP = 'device.process.before_process_default_data_pressure_tips';
const POWER_TIP = 'device.process.before_process_default_data_power_tips';

/** Types for which another parameter than the power shows whether the user has set the element. */
const ownParameters: Partial<Record<ProcessingType, { names: string[]; tips: string }>> = {
  ACTIVE_KNIFE_CUT: { names: ['cutValue'], tips: CUT_TIP },
  ACTIVE_DISC_PRESS: { names: ['cutValue'], tips: CUT_TIP },
  ACTIVE_PRESS: { names: ['cutValue'], tips: PRESSURE_TIP },
  ACTIVE_PRESS_FILL: { names: ['cutValue'], tips: PRESSURE_TIP },
  KNIFE_CUTTING: { names: ['cutValue', 'cutPressure'], tips: CUT_TIP },
};
/**
 * Used for each type that has no entry in `ownParameters`.
 */
const power = { names: ['power'], tips: POWER_TIP };

const UNCHECKED: readonly string[] = ['BRUSH_PAINTING_BLOCK', 'BRUSH_PAINTING_LINE', 'INK_PRINT'];

/** The first element whose decisive parameter still has the model's default value. */
export function findDefaultElement(
  elements: readonly ElementGroup[],
  defaults: ElementDefaults,
  mode?: ProcessMode,
): DefaultElementTip {
  for (const { processingParams: params } of elements) {
    const type = params.processingType as ProcessingType;
    const typeDefaults = defaults[type];
    const isCutOut = type === 'BITMAP_ENGRAVING' && mode === 'PRINTER_KNIFE_CUT';
    // Without defaults for the type there is nothing to compare with. A bitmap in the mode
    // `PRINTER_KNIFE_CUT` and the unchecked types are passed over even if their values equal the
    // defaults.
    if (!typeDefaults || isCutOut || UNCHECKED.includes(type)) continue;
    // The range comes first. If it differs or is missing on either side, the single value is still
    // compared.
    const tip =
      (type === 'BITMAP_ENGRAVING' && !isDithered(params) && defaultRangeTip(params, typeDefaults)) ||
      defaultValueTip(type, params, typeDefaults);
    if (tip) return tip;
  }
  return { tips: '', data: '' };
}

function defaultRangeTip(
  params: ProcessingParams,
  defaults: ProcessingParams,
): DefaultElementTip | undefined {
  const range = params.powerMinMaxRange;
  const known = defaults.powerMinMaxRange;
  if (!Array.isArray(range) || !Array.isArray(known)) return undefined;
  // The arrays are different objects, so they are compared entry by entry. The length is checked
  // first, as `every` alone would accept [0] against [0, 20]. An equal range of [0, 20] is
  // reported as "0~20".
  const isDefault = range.length === known.length && range.every((value, at) => value === known[at]);
  return isDefault ? { tips: POWER_TIP, data: range.join('~') } : undefined;
}

function defaultValueTip(
  type: ProcessingType,
  params: ProcessingParams,
  defaults: ProcessingParams,
): DefaultElementTip | undefined {
  const { names, tips } = ownParameters[type] ?? power;
  // Takes the first name for which the model has a default. For `KNIFE_CUTTING` with a default for
  // `cutPressure` alone, that is `cutPressure`. If there is none, `name` is undefined, so a
  // parameter missing on both sides isn't taken for a match.
  const name = names.find((candidate) => defaults[candidate] !== undefined);
  return name && params[name] === defaults[name] ? { tips, data: params[name] } : undefined;
}
