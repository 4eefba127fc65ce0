import type { ProcessingType } from '@/ext-framework/contract/processing';
import type { DisplayProcessing, ProcessingParams } from '@/ext-framework/contract/project-data';
import { dropParts } from './component-parts';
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
import { valuesInEffect } from './processing-entry';
import { processingTypeStyles } from './processing-type-styles';
import type { ProjectRecords } from './project-records';
import { brushParamKeys, type SavedParamSet } from './project-types';
import { limitSpeed } from './speed';

/**
 * Changing one of these may change the speed limit, or exceed it: if displays of several types are selected, the form
 * doesn't know a limit.
 */
const SPEED_KEYS = ['processHead', 'processingType', 'materialType', 'saveParam', 'matrixParam', 'speed'];

/** These settings of a component apply to all its parts. */
const TYPE_KEYS = ['processHead', 'processingType'];

function editDisplay(
  records: ProjectRecords,
  displayId: string,
  key: string,
  value: unknown,
  isMeant: boolean,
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
      else if (isMeant) setProcessParamValues(records, displayId, key, value);
  }
  return undefined;
}

/**
 * The selected displays to which a parameter applies: those whose types have it. Otherwise the crosswise engraving of an
 * area would also burn a selected photo twice, and the photo's own form wouldn't show it. A parameter that none of their
 * types has applies to all.
 */
function displaysFor(records: ProjectRecords, key: string): ReadonlySet<string> {
  const { defaults } = records.typeTable;
  const typeHas = ({ processingType }: DisplayProcessing) => key in (defaults[processingType] ?? {});
  const has = (display: DisplayProcessing) =>
    typeHas(display) || key in valuesInEffect(display.data[display.processingType]);
  const selected = records.selectedIds.map((id) => ({ id, display: records.display(id) }));
  const isOfSome = selected.some(({ display }) => typeHas(display));
  return new Set(selected.filter(({ display }) => !isOfSome || has(display)).map(({ id }) => id));
}

/** Applies one value of the parameter form to every selected display. */
export function setProcessDataValues(records: ProjectRecords, key: string, value: unknown): void {
  const formValues = records.formValues();
  const configs: DisplayConfig[] = [];
  const meant = displaysFor(records, key);
  const { elements } = records;
  const { displays } = records.record();
  const isType = TYPE_KEYS.includes(key);
  records.formerParts.note(elements, displays);
  if (isType) for (const element of elements) dropParts(displays, element);
  for (const id of isType ? elements.map((element) => element.id) : records.selectedIds) {
    const config = editDisplay(records, id, key, value, meant.has(id));
    if (config) configs.push(config);
    if (SPEED_KEYS.includes(key)) limitSpeed(records, formValues, records.display(id));
  }
  if (key === 'processingType') showType(records, value as ProcessingType);
  if (configs.length) records.canvas?.updateMultiDisplayConfig(configs);
}

/** Only changes the look of shapes that can have this type. Others would look engraved, but be cut. */
function showType(records: ProjectRecords, type: ProcessingType): void {
  const ids = records.elements.map(({ id }) => id);
  const changed = ids.filter((id) => records.display(id).processingType === type);
  if (changed.length === ids.length) updateSelectedAttributes(records, type);
  else if (changed.length > 0) updateSelectedAttributes(records, type, changed);
}

export function updateSelectedAttributes(
  { canvas }: ProjectRecords,
  type: ProcessingType,
  ids?: readonly string[],
): void {
  const style = processingTypeStyles[type];
  if (style) canvas?.updateSelectedAttributes(style, ids);
}
