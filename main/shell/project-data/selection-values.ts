import { isSameData } from '@/common/plain-data';
import { BitmapMode } from '@/ext-framework/contract/planning';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import type { ProcessingParams, ProcessingTypeEntry } from '@/ext-framework/contract/project-data';
import { valuesInEffect } from './processing-entry';
import type { ProjectRecords } from './project-records';
import { imageTypeOf } from './recommendation';

/** Adds a display's values to those of others. If they differ, the value is null, and the form shows nothing. */
export function assignProcessDataValues(
  values: ProcessingParams,
  others: ProcessingParams,
): ProcessingParams {
  const merged = { ...values };
  for (const [key, value] of Object.entries(others)) {
    merged[key] = !(key in values) || isSameData(values[key], value) ? value : null;
  }
  return merged;
}

/** The values that the parameter form shows for the selected displays. */
export function getProcessDataValues(records: ProjectRecords): ProcessingParams {
  const [first = {}, ...others] = records.selectedIds.map((id) => {
    const { processIgnore, processingType, data } = records.display(id);
    const entry = data[processingType];
    const { materialType = '', planType = '' } = entry ?? {};
    const values = { processIgnore, processingType, materialType, planType, ...valuesInEffect(entry) };
    const { bitmapMode } = values as ProcessingParams;
    return bitmapMode === 'Grayscale' ? { ...values, bitmapMode: BitmapMode.Grayscale } : values;
  });
  return others.reduce(assignProcessDataValues, first);
}

/** The part of these values that is stored in a saved parameter set. */
export function getSaveParamValues(records: ProjectRecords): ProcessingParams {
  const { processIgnore, processingType, materialType, ...values } = getProcessDataValues(records);
  return values;
}

export function getCurrentElementsProcessing(records: ProjectRecords): ProcessingType[] {
  const types = records.selectedIds.map((id) => records.display(id).processingType);
  return [...new Set(types.filter(Boolean))];
}

export function getSingleElementProcessingTypes(records: ProjectRecords): ProcessingTypeEntry[] {
  const [element, ...others] = records.elements;
  if (!element || others.length) return [];
  const { mode } = records.record();
  return records.ext.getProcessingTypes({ mode, imageType: imageTypeOf(element.type) });
}
