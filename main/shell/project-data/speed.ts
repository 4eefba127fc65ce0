import { MaterialType } from '@/ext-framework/contract/planning';
import type { DisplayProcessing, ProcessingEntry } from '@/ext-framework/contract/project-data';
import { valuesInEffect } from './processing-entry';
import type { ProjectRecords } from './project-records';
import { imageTypeOf } from './recommendation';

export function limitSpeeds(records: ProjectRecords, canvasId = records.canvasId): void {
  const formValues = records.formValues(canvasId);
  for (const display of Object.values(records.record(canvasId).displays)) {
    limitSpeed(records, formValues, display);
  }
}

/** Undoes the last speed limit of the display. */
export function restoreSpeed(entry: ProcessingEntry): void {
  const { slowed, materialType } = entry;
  const values = valuesInEffect(entry);
  // Another plan may have this speed by chance.
  const isSame = materialType === MaterialType.CUSTOMIZE || slowed?.power === values.power;
  if (slowed && slowed.to === values.speed && isSame) values.speed = slowed.from;
  delete entry.slowed;
}

/**
 * Limits the speeds of a display to what the machine allows with the form values of its canvas. When the machine allows more
 * again, the original speed returns. Otherwise a laser that was slowed for rollers would burn many times deeper on the flat
 * bed.
 */
export function limitSpeed(
  { ext }: ProjectRecords,
  formValues: ReturnType<ProjectRecords['formValues']>,
  { processingType, type, data }: DisplayProcessing,
): void {
  const types = ext.getProcessingTypes({ mode: formValues.mode, imageType: imageTypeOf(type) });
  const entry = data[processingType];
  if (!entry || !ext.getSpeedScope || !types.length) return;
  const max = ext.getSpeedScope(formValues, { processingType })?.max ?? Number.POSITIVE_INFINITY;
  restoreSpeed(entry);
  const { power, speed } = valuesInEffect(entry);
  if (Number(speed) > max) entry.slowed = { power, from: Number(speed), to: max };
  for (const block of Object.values(entry.parameter ?? {})) {
    if (Number(block?.speed) > max) block.speed = max;
  }
}
