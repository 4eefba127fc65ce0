import type { ProcessingType, ProcessMode } from '@/ext-framework/contract/processing';
import type { DisplayProcessing, ProcessingTypeEntry } from '@/ext-framework/contract/project-data';
import { createLogger } from '@/main/bridge/logger';
import { moveToType } from './display-parameters';
import { type DisplayConfig, modeDisplayConfig } from './editor-canvas';
import { type MaterialChoice, setMaterial } from './material';
import { overlay } from './processing-entry';
import { processingTypeStyles } from './processing-type-styles';
import type { ProjectRecords } from './project-records';
import { DataSourceEvent } from './project-types';
import { defaultProcessingType, imageTypeOf } from './recommendation';
import { limitSpeeds } from './speed';

const logger = createLogger('[project-data]');

export interface ModeChoice {
  value: ProcessMode;
  /** The processing types that the mode offers. */
  processingTypeList: ProcessingTypeEntry[];
}

/**
 * Moves the display to a type that is offered: the one that the user has chosen, as soon as it is offered again. Returns how
 * the canvas should draw the display, if its type has changed.
 */
function moveToOffered(
  display: DisplayProcessing,
  offered: readonly ProcessingTypeEntry[],
  fallback = offered[0]?.value,
): DisplayConfig['config'] | undefined {
  const { processingType, replacedType } = display;
  const chosen = replacedType?.to === processingType ? replacedType.from : processingType;
  const isOffered = (type: ProcessingType) => offered.some(({ value }) => value === type);
  const type = [chosen, processingType].find(isOffered) ?? fallback;
  if (!type || type === processingType) return undefined;
  moveToType(display, type);
  if (type !== chosen) display.replacedType = { from: chosen, to: type };
  return { ...processingTypeStyles[type] };
}

/** The workpiece stays the same. All other values are reset to the defaults of the new mode. */
export function setDeviceMode(
  records: ProjectRecords,
  { value: mode, processingTypeList }: ModeChoice,
): void {
  const record = records.record();
  const { material = 0, plansFor, thickness = null, perimeter = null, diameter = null } = record.data;
  record.mode = mode;
  const workpiece = { material, plansFor, thickness, perimeter, diameter };
  record.data = overlay(records.ext.defaultDeviceValues[mode], workpiece);
  const moved: DisplayConfig[] = [];
  for (const [id, display] of Object.entries(record.displays)) {
    const offered = processingTypeList.filter(({ imageType }) => imageType === imageTypeOf(display.type));
    const config = moveToOffered(display, offered);
    if (config) moved.push({ id, config });
  }
  records.canvas?.updateMultiDisplayConfig(moved);
  const config = modeDisplayConfig(records.ext.getProcessingTypes({ mode }));
  records.canvas?.updateDisplayConfig(config);
  logger.log('=>updateDisplayConfigData', config);
}

const oneDecimal = (value: number) => Math.round(value * 10) / 10;

function convert(value: unknown, factor: number): number | null {
  return typeof value === 'number' ? oneDecimal(value * factor) : null;
}

/** Changing one of these may change the speed limit. */
const SPEED_KEYS = ['mode', 'rotaryAttachmentType', 'diameter', 'perimeter'];

/** Applies one value of the device form to the current canvas. */
export function setDeviceFormValues(
  records: ProjectRecords,
  key: string,
  value: unknown,
  notify = false,
): void {
  const record = records.record();
  if (key === 'mode') setDeviceMode(records, value as ModeChoice);
  else if (key === 'material') setMaterial(records, value as MaterialChoice);
  else record.data[key] = value;
  if (key === 'diameter') record.data.perimeter = convert(value, Math.PI);
  if (key === 'perimeter') record.data.diameter = convert(value, 1 / Math.PI);
  if (SPEED_KEYS.includes(key)) limitSpeeds(records);
  if (notify) records.emit(DataSourceEvent.UPDATE_FORM_DATA);
}

/** If the current device doesn't offer the display's processing type in this mode, changes it to one that is offered. */
export function fitProcessingType(
  { ext }: ProjectRecords,
  mode: ProcessMode,
  display: DisplayProcessing,
): DisplayConfig['config'] | undefined {
  const imageType = imageTypeOf(display.type);
  const offered = ext.getProcessingTypes({ mode, imageType });
  // If the machine lacks the mode, or only prints, there is no type to change to.
  if (!offered[0]) return undefined;
  return moveToOffered(display, offered, defaultProcessingType(ext, mode, imageType, display.isFill));
}

export function checkProcessingType(records: ProjectRecords): void {
  for (const [canvasId, { mode, displays }] of Object.entries(records.data)) {
    const moved = Object.entries(displays).flatMap(([id, display]): DisplayConfig[] => {
      const config = fitProcessingType(records, mode, display);
      return config ? [{ id, config }] : [];
    });
    if (!moved.length) continue;
    limitSpeeds(records, canvasId);
    records.canvasById(canvasId)?.updateMultiDisplayConfig(moved);
  }
}
