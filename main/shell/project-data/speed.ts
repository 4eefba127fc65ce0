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

/** Gives the display back what it was slowed from. */
export function restoreSpeed(entry: ProcessingEntry): void {
  const { slowed, materialType } = entry;
  const values = valuesInEffect(entry);
  // Another plan may have just this speed.
  const isSame = materialType === MaterialType.CUSTOMIZE || slowed?.power === values.power;
  if (slowed && slowed.to === values.speed && isSame) values.speed = slowed.from;
  delete entry.slowed;
}

/**
 * Keeps the speeds of a display within what the machine allows under the form values of its canvas. As soon as it
 * allows more, the display gets back what it was slowed from: back on the flat bed, a laser that stayed as slow as on
 * rollers would burn many times deeper.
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
