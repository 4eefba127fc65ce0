import type { ProcessingType } from '@/ext-framework/contract/processing';
import type { ProcessingParams } from '@/ext-framework/contract/project-data';
import {
  type MaterialTypeChoice,
  saveParam,
  setMaterialType,
  setMatrixParam,
  setOtherProcessParamValues,
  setProcessHead,
  setProcessingType,
  setProcessParamValues,
} from './display-parameters';
import type { DisplayConfig } from './editor-canvas';
import { setLaser } from './material';
import { processingTypeStyles } from './processing-type-styles';
import type { ProjectRecords } from './project-records';
import { brushParamKeys, type SavedParamSet } from './project-types';
import { limitSpeed } from './speed';

/** After these the display may run under another speed limit. */
const SPEED_KEYS = ['processHead', 'processingType', 'materialType', 'saveParam'];

function editDisplay(
  records: ProjectRecords,
  displayId: string,
  key: string,
  value: unknown,
): DisplayConfig | undefined {
  switch (key) {
    case 'processIgnore':
      records.display(displayId).processIgnore = value as boolean;
      break;
    case 'processHead':
      return setProcessHead(records, displayId, value as string);
    case 'laser':
      setLaser(records, records.canvasId, displayId, value);
      break;
    case 'processingType':
      setProcessingType(records, displayId, value as ProcessingType);
      break;
    case 'materialType':
      setMaterialType(records, displayId, value as MaterialTypeChoice);
      break;
    case 'saveParam':
      saveParam(records, displayId, value as SavedParamSet);
      break;
    case 'matrixParam':
      setMatrixParam(records, displayId, value as ProcessingParams);
      break;
    default:
      if (brushParamKeys.includes(key)) setOtherProcessParamValues(records, displayId, key, value);
      else setProcessParamValues(records, displayId, key, value);
  }
  return undefined;
}

/** Applies one value of the parameter form to every selected display. */
export function setProcessDataValues(records: ProjectRecords, key: string, value: unknown): void {
  const formValues = records.formValues();
  const configs: DisplayConfig[] = [];
  for (const { id } of records.elements) {
    const config = editDisplay(records, id, key, value);
    if (config) configs.push(config);
    if (SPEED_KEYS.includes(key)) limitSpeed(records, formValues, records.display(id));
  }
  if (key === 'processingType') updateSelectedAttributes(records, value as ProcessingType);
  if (configs.length) records.canvas?.updateMultiDisplayConfig(configs);
}

export function updateSelectedAttributes({ canvas }: ProjectRecords, type: ProcessingType): void {
  const style = processingTypeStyles[type];
  if (style) canvas?.updateSelectedAttributes(style);
}
