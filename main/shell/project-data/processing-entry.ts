import { copyData, ownValue } from '@/common/plain-data';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import type {
  DisplayProcessing,
  ProcessingEntry,
  ProcessingParams,
} from '@/ext-framework/contract/project-data';

/**
 * The parameters that are used. A project may have chosen the official plan before its material was loaded. Until then the
 * entry has only the customize block.
 */
export function valuesInEffect(entry: ProcessingEntry | undefined): ProcessingParams {
  const { official, customize } = entry?.parameter ?? {};
  return (entry?.materialType === MaterialType.OFFICIAL && official) || customize || {};
}

export const POWER_RANGE = 'powerMinMaxRange';

/** Merges several sets of parameters. Later ones replace earlier ones. */
export function overlay(...layers: (ProcessingParams | undefined)[]): ProcessingParams {
  const values: ProcessingParams = {};
  for (const layer of layers) {
    Object.assign(values, layer);
    if (layer?.power !== undefined && layer[POWER_RANGE] === undefined) powerToRange(values);
  }
  return copyData(values);
}

/**
 * If the power was set without its range, the range is made to end there. The old range may come from another material and
 * be far stronger.
 */
export function powerToRange(values: ProcessingParams): void {
  const { [POWER_RANGE]: range } = values;
  // The library may contain the power as text.
  const power = Number.parseFloat(String(values.power));
  if (!Number.isNaN(power) && Array.isArray(range)) values[POWER_RANGE] = [Math.min(...range, power), power];
}

export function setCustomize(entry: ProcessingEntry, values: ProcessingParams): void {
  entry.parameter = { ...entry.parameter, customize: values };
}

/** Sets the values of a plan that the material has. */
export function setOfficial(entry: ProcessingEntry, values: ProcessingParams): void {
  entry.parameter = { ...entry.parameter, official: values };
  delete entry.missingPlan;
}

/** Turns the recommended values into the user's own, so that he can change them. */
export function switchToCustomize(entry: ProcessingEntry): ProcessingParams {
  if (entry.materialType !== MaterialType.CUSTOMIZE || !entry.parameter?.customize) {
    setCustomize(entry, copyData(valuesInEffect(entry)));
    entry.materialType = MaterialType.CUSTOMIZE;
  }
  delete entry.missingPlan;
  return entry.parameter.customize!;
}

/**
 * Leaves the official plan, because the material no longer offers it. The plan's values become the user's own, as his
 * earlier ones may be for another material.
 */
export function dropOfficial(entry: ProcessingEntry): void {
  if (entry.materialType === MaterialType.OFFICIAL) switchToCustomize(entry);
  delete entry.parameter?.official;
}

export function entriesOf({ data }: DisplayProcessing): [ProcessingType, ProcessingEntry][] {
  return Object.entries(data) as [ProcessingType, ProcessingEntry][];
}

/** The entry of a type, by default the display's current one. It always has values that can be changed. */
export function entryOf(display: DisplayProcessing, type = display.processingType): ProcessingEntry {
  const entry = ownValue(display.data, type) ?? ({ materialType: MaterialType.CUSTOMIZE } as ProcessingEntry);
  entry.parameter ??= { customize: {} };
  display.data[type] = entry;
  return entry;
}
