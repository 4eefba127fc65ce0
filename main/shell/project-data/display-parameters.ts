import { copyData, pickFields } from '@/common/plain-data';
import { isValueOf } from '@/common/value-set';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import type {
  DisplayProcessing,
  ProcessingParams,
  ProcessingTypeEntry,
} from '@/ext-framework/contract/project-data';
import { isDithered } from '@/gcode/job/element-values';
import type { DisplayConfig } from './editor-canvas';
import {
  entryOf,
  overlay,
  POWER_RANGE,
  powerToRange,
  setCustomize,
  switchToCustomize,
  valuesInEffect,
} from './processing-entry';
import { processingTypeStyles } from './processing-type-styles';
import type { ProjectRecords } from './project-records';
import { brushParamKeys, type DisplayJSON, PlanType, type SavedParamSet } from './project-types';
import { imageTypeOf, ownParameters, withLight } from './recommendation';
import { limitSpeed, restoreSpeed } from './speed';

// Changes of a single display on the current canvas.

/** Changes only the type, and the fill if the type has a style. An earlier choice no longer comes back. */
export function moveToType(display: DisplayProcessing, type: ProcessingType): void {
  display.processingType = type;
  display.isFill = processingTypeStyles[type]?.isFill ?? display.isFill;
  delete display.replacedType;
}

/** Chooses a type that suits the way the shape is shown now, as it may have been filled since. */
export function fitFill(
  display: DisplayProcessing,
  types: readonly ProcessingTypeEntry[],
  { isFill = false, rootComponentId, flattenDisplayJSON }: DisplayJSON,
): void {
  // Parts that share a record may differ: some are filled, others not.
  if (display.type === 'BITMAP' || rootComponentId || flattenDisplayJSON) return;
  const fitting = types.filter((type) => type.isFill === isFill);
  if (fitting[0] && !fitting.some(({ value }) => value === display.processingType)) {
    moveToType(display, fitting[0].value);
  }
  display.isFill = isFill;
}

/**
 * Whether the type is only for other kinds of displays. If a photo was selected together with shapes that are to be cut, or
 * has replaced one, it would be burnt as strongly as they are.
 */
export function isForOthers(
  { ext }: ProjectRecords,
  { type: displayType }: Pick<DisplayProcessing, 'type'>,
  type: ProcessingType,
): boolean {
  const own = ext.getProcessingTypes({ imageType: imageTypeOf(displayType) });
  const isAmong = (offers: typeof own) => offers.some(({ value }) => value === type);
  // A film printer has only one type, which is meant for photos, but it prints shapes with it as well.
  return own.length > 0 && !isAmong(own) && isAmong(ext.getProcessingTypes({}));
}

/** The brush values are copied to the new type, as the user keeps the same brush. */
export function setProcessingType(records: ProjectRecords, displayId: string, type: ProcessingType): void {
  const display = records.display(displayId);
  if (isForOthers(records, display, type)) return;
  const brush = pickFields(valuesInEffect(display.data[display.processingType]), brushParamKeys);
  moveToType(display, type);
  const values = valuesInEffect(display.data[type]);
  Object.assign(values, copyData(pickFields(brush, Object.keys(values))));
}

/** Returns how the canvas should draw the display, if the head has a type for it. */
export function setProcessHead(
  records: ProjectRecords,
  displayId: string,
  head: string,
): DisplayConfig | undefined {
  const display = records.display(displayId);
  display.processHead = head;
  const { mode } = records.record();
  const types = records.ext.getProcessingTypes({ mode, imageType: imageTypeOf(display.type) });
  const type = types.find(({ processHead }) => processHead?.includes(head))?.value;
  if (!type) return undefined;
  setProcessingType(records, displayId, type);
  return { id: displayId, config: { ...processingTypeStyles[type] } };
}

export interface MaterialTypeChoice {
  /** A `PlanType`, "customize" or the id of a saved parameter set. */
  type?: string;
  data?: ProcessingParams;
}

export function setMaterialType(
  records: ProjectRecords,
  displayId: string,
  { type, data }: MaterialTypeChoice,
): void {
  if (!type) return;
  const display = records.display(displayId);
  const table = records.typeTable;
  const defaults = table.defaults[display.processingType];
  // Without this type the machine can't tell which of the display's values belong to it, and all would be lost.
  if (!defaults) return;
  const entry = entryOf(display);
  const own = (values?: ProcessingParams) => ownParameters(table, display.processingType, values);
  // Undoes a speed limit first, as the new choice may contain no speed.
  restoreSpeed(entry);
  const values = overlay(defaults, own(valuesInEffect(entry)), own(data && withLight(data, type)));
  const isPlan = isValueOf(PlanType, type);
  if (isPlan) entry.planType = type;
  entry.materialType = isPlan ? MaterialType.OFFICIAL : type;
  delete entry.missingPlan;
  entry.parameter = { ...entry.parameter, customize: values, ...(isPlan && { official: copyData(values) }) };
  limitSpeed(records, records.formValues(), display);
}

export function saveParam(records: ProjectRecords, displayId: string, set: SavedParamSet): void {
  if (!set.processingType) return;
  setMaterialType(records, displayId, { type: set.id, data: set.data });
  records.savedSets[set.id] = set;
}

export function setMatrixParam(
  records: ProjectRecords,
  displayId: string,
  values: ProcessingParams = {},
): void {
  const entry = entryOf(records.display(displayId));
  setCustomize(entry, overlay(switchToCustomize(entry), values));
  if ('speed' in values) delete entry.slowed;
}

export function setProcessParamValues(
  records: ProjectRecords,
  displayId: string,
  key: string,
  value: unknown,
): void {
  const display = records.display(displayId);
  const entry = entryOf(display);
  const values = switchToCustomize(entry);
  if (key === 'speed') delete entry.slowed;
  values[key] = transformProcessParamValues(key, value, values[key]);
  powerMinMaxRangeToPower(display, display.processingType, key);
  if (key === 'power' && !isDithered(values)) powerToRange(values);
}

/** The brush values are the same for every material type. */
export function setOtherProcessParamValues(
  records: ProjectRecords,
  displayId: string,
  key: string,
  value: unknown,
): void {
  valuesInEffect(entryOf(records.display(displayId)))[key] = value;
}

/** If only one end of the power range is given, it only counts if it widens the range. */
export function transformProcessParamValues(key: string, newValue: unknown, oldValue: unknown): unknown {
  if (key !== POWER_RANGE) return newValue;
  const old = [...((oldValue as number[] | undefined) ?? [])].sort((a, b) => a - b);
  const [low, high] = old as [number, number];
  const [from, to] = Array.isArray(newValue) ? newValue : [];
  if (typeof from === 'number' && typeof to === 'number') return newValue;
  if (typeof to === 'number' && to > low) return [low, to];
  if (typeof from === 'number' && from < high) return [from, high];
  return old;
}

/** Sets the power to the upper end of its range. */
export function powerMinMaxRangeToPower(display: DisplayProcessing, type: ProcessingType, key: string): void {
  const values = display.data[type]?.parameter.customize;
  const range = values?.[key];
  if (key === POWER_RANGE && Array.isArray(range) && range.length) values!.power = Math.max(...range);
}
