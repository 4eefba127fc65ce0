import { isSameData } from '@/common/plain-data';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import type { ProcessingParams } from '@/ext-framework/contract/project-data';
import { setMaterialType, setMatrixParam } from './display-parameters';
import { entryOf, overlay, setCustomize } from './processing-entry';
import type { ProjectRecords } from './project-records';
import { DataSourceEvent } from './project-types';
import { recommendForEntry, withLight, withOwnLaser } from './recommendation';
import { limitSpeeds } from './speed';

export interface MatrixRequest {
  processingType: ProcessingType;
  planType?: string;
  laser?: unknown;
  /** The values that the user has found in a test matrix, such as `power` and `speed`. */
  matrix: ProcessingParams;
}

/** Applies the best field of a test matrix to every display with this processing type. */
export function setMatrixParamFromOutside(records: ProjectRecords, request: MatrixRequest): void {
  const { processingType, planType, laser, matrix } = request;
  const { mode, displays } = records.record();
  const processingData = records.materialOf()?.processingData;
  const table = records.typeTable;
  for (const [id, display] of Object.entries(displays)) {
    if (display.processingType !== processingType) continue;
    const entry = entryOf(display);
    if (planType && planType === entry.planType) continue;
    const { data } = recommendForEntry(table, processingType, entry, { processingData, mode, planType });
    if (laser && data.laser && !isSameData(laser, data.laser)) continue;
    const recommended = Object.fromEntries(Object.keys(matrix).map((key) => [key, data[key] ?? 0]));
    const wanted = {
      power: matrix.power || recommended.power,
      speed: matrix.speed || recommended.speed,
    };
    setMaterialType(records, id, { type: planType, data });
    if (isSameData(wanted, recommended)) continue;
    const { power, speed, ...others } = matrix;
    // Values that the test doesn't contain stay as recommended.
    setMatrixParam(records, id, {
      ...others,
      ...(Boolean(power) && { power }),
      ...(Boolean(speed) && { speed }),
      ...withOwnLaser(withLight({}, planType), table.defaults[processingType]),
    });
  }
  // The test may have been burnt on the flat bed, while rollers only turn slowly.
  limitSpeeds(records);
  records.emit(DataSourceEvent.UPDATE_FORM_DATA);
}

export interface ParameterTest {
  testDisplays: { id: string; value: ProcessingParams }[];
  /** The captions of the test's fields. */
  textDisplays: { ids: string[]; processingType: ProcessingType; value: ProcessingParams };
}

/** Gives each field of a parameter test its own values, and all captions the same ones. */
export function updateParamTest(
  records: ProjectRecords,
  { testDisplays, textDisplays }: ParameterTest,
  selectedId?: string,
): void {
  for (const { id, value } of testDisplays) setMatrixParam(records, id, value);
  for (const id of textDisplays.ids) {
    const isOther = selectedId && id !== selectedId;
    const entry = entryOf(
      records.display(id),
      isOther ? 'FILL_VECTOR_ENGRAVING' : textDisplays.processingType,
    );
    setCustomize(entry, overlay(entry.parameter?.customize, textDisplays.value));
  }
}
