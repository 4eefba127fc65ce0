import { copyData, ownValue } from '@/common/plain-data';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import type {
  DisplayProcessing,
  ProcessingEntry,
  ProcessingParams,
} from '@/ext-framework/contract/project-data';

/**
 * The parameters that apply. A project may name the official plan before its material is known: until then
 * the entry has the customize block only.
 */
export function valuesInEffect(entry: ProcessingEntry | undefined): ProcessingParams {
  const { official, customize } = entry?.parameter ?? {};
  return (entry?.materialType === MaterialType.OFFICIAL && official) || customize || {};
}

export const POWER_RANGE = 'powerMinMaxRange';

/** Several sets of parameters in one, later ones on top. */
export function overlay(...layers: (ProcessingParams | undefined)[]): ProcessingParams {
  const values: ProcessingParams = {};
  for (const layer of layers) {
    Object.assign(values, layer);
    if (layer?.power !== undefined && layer[POWER_RANGE] === undefined) powerToRange(values);
  }
  return copyData(values);
}

/** The greys of a photo end at a power that was set without them: those of another material may be far stronger. */
export function powerToRange(values: ProcessingParams): void {
  const { [POWER_RANGE]: range } = values;
  // The library may write it as text.
  const power = Number.parseFloat(String(values.power));
  if (!Number.isNaN(power) && Array.isArray(range)) values[POWER_RANGE] = [Math.min(...range, power), power];
}

export function setCustomize(entry: ProcessingEntry, values: ProcessingParams): void {
  entry.parameter = { ...entry.parameter, customize: values };
}

/** Those of a plan that the material has. */
export function setOfficial(entry: ProcessingEntry, values: ProcessingParams): void {
  entry.parameter = { ...entry.parameter, official: values };
  delete entry.missingPlan;
}

/** The recommended values become the user's own, so that one of them can be changed. */
export function switchToCustomize(entry: ProcessingEntry): ProcessingParams {
  if (entry.materialType !== MaterialType.CUSTOMIZE || !entry.parameter?.customize) {
    setCustomize(entry, copyData(valuesInEffect(entry)));
    entry.materialType = MaterialType.CUSTOMIZE;
  }
  delete entry.missingPlan;
  return entry.parameter.customize!;
}

/**
 * Leaves the official plan for good, which the material no longer offers. What it had stays, as the user's own: his
 * earlier values may be those for another material.
 */
export function dropOfficial(entry: ProcessingEntry): void {
  if (entry.materialType === MaterialType.OFFICIAL) switchToCustomize(entry);
  delete entry.parameter?.official;
}

export function entriesOf({ data }: DisplayProcessing): [ProcessingType, ProcessingEntry][] {
  return Object.entries(data) as [ProcessingType, ProcessingEntry][];
}

/** The entry of a type, by default of the display's current one, with values to change. */
export function entryOf(display: DisplayProcessing, type = display.processingType): ProcessingEntry {
  const entry = ownValue(display.data, type) ?? ({ materialType: MaterialType.CUSTOMIZE } as ProcessingEntry);
  entry.parameter ??= { customize: {} };
  display.data[type] = entry;
  return entry;
}
