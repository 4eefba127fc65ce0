import type { DisplayProcessing } from '@/ext-framework/contract/project-data';
import type { ProjectRecords } from './project-records';
import { imageTypeOf } from './recommendation';

/** Keeps the speeds of a display within what the machine allows under the form values of its canvas. */
export function limitSpeed(
  { ext }: ProjectRecords,
  formValues: ReturnType<ProjectRecords['formValues']>,
  display: DisplayProcessing,
): void {
  const { processingType, type } = display;
  const types = ext.getProcessingTypes({ mode: formValues.mode, imageType: imageTypeOf(type) });
  if (!ext.getSpeedScope || !types.length) return;
  const max = ext.getSpeedScope(formValues, { processingType })?.max ?? Number.POSITIVE_INFINITY;
  for (const values of Object.values(display.data[processingType]?.parameter ?? {})) {
    if (values) values.speed = Math.min(Number(values.speed ?? 1), max);
  }
}
