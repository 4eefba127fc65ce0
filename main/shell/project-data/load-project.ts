import { copyData, ownValue } from '@/common/plain-data';
import { isRecord, type PlainRecord } from '@/common/records';
import { isValueOf } from '@/common/value-set';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { DisplayProcessing, ProcessingTypeEntry } from '@/ext-framework/contract/project-data';
import { processingOf } from '@/gcode/job/component-parts';
import { createLogger } from '@/main/bridge/logger';
import { isFilled, withParts, withPhotos } from './component-parts';
import { type DisplayCopyRequest, setDisplays } from './display-copy';
import { fitFill, moveToType } from './display-parameters';
import { normalizePathPlanning } from './path-planning';
import { entriesOf, entryOf } from './processing-entry';
import type { ProjectRecords } from './project-records';
import type { CanvasRecord, DisplayJSON, ExportedCanvas, SavedParamSet } from './project-types';
import { imageTypeOf, type TypeTable, typeForFill } from './recommendation';
import { limitSpeeds } from './speed';

const logger = createLogger('[project-data]');

export interface LiveCanvas {
  id: string;
  displays: DisplayJSON[];
}

export interface ResetCanvas extends LiveCanvas, Pick<CanvasRecord, 'mode' | 'data'> {}

/** Starts a new project with the current canvases. */
export function resetData(records: ProjectRecords, canvases: ResetCanvas[]): void {
  const fresh: ProjectRecords['data'] = {};
  const table = records.typeTable;
  for (const { id, mode, data, displays } of canvases) {
    const isKnownMode = records.ext.defaultDeviceValues[mode];
    const record = records.setDefaultCanvasData(id, isKnownMode && { mode, data });
    // Set before the displays are created, as their values depend on the canvas's mode and material.
    records.data[id] = record;
    fresh[id] = record;
    for (const display of withPhotos(displays)) {
      record.displays[display.id] = records.setDefaultDisplayData(id, display, table);
    }
  }
  records.data = copyData(fresh);
}

/** Loads a stored project onto canvases that may have changed since it was stored. */
export function setProjectData(
  records: ProjectRecords,
  projectData: Map<string, ExportedCanvas>,
  canvases: LiveCanvas[],
  savedSets: SavedParamSet[],
  model: string,
): void {
  const loaded: ProjectRecords['data'] = {};
  const copies: DisplayCopyRequest[] = [];
  const table = records.typeTable;
  const setIds = new Set(savedSets.map(({ id }) => id));
  for (const [canvasId, canvasRecord] of copyData(projectData)) {
    const { mode, data, displays: stored } = canvasRecord ?? {};
    const values = ownValue(data ?? {}, mode) ?? {};
    normalizePathPlanning(values, model, mode);
    const live = withParts(canvases.find(({ id }) => id === canvasId)?.displays ?? []);
    const displays: CanvasRecord['displays'] = {};
    for (const [displayId, display] of readDisplays(stored)) {
      const liveDisplay = live.get(displayId);
      if (!liveDisplay) continue;
      const types = records.ext.getProcessingTypes({ mode, imageType: imageTypeOf(liveDisplay.type) });
      display.type ??= liveDisplay.type;
      display.isFill ??= Boolean(liveDisplay.isFill);
      restoreFlag(display);
      if (Object.keys(display.data ?? {}).length) {
        restoreType(display, types, liveDisplay, setIds);
        records.completeValues(display, table);
      } else {
        fillEmptyDisplay(display, types, table);
      }
      displays[displayId] = display;
    }
    loaded[canvasId] = { mode, data: records.completeForm(mode, values), displays };
    const canvas = records.canvasById(canvasId);
    if (!canvas) continue;
    const known = new Map(Object.entries(displays));
    const unknown = withPhotos(canvas.exportCanvasJSON()).filter((display) => !processingOf(display, known));
    const displayJSONs = unknown.map((display) => {
      const { id, type, isFill, sourceId, rootComponentId, flattenDisplayJSON } = display;
      return { id, type, isFill, sourceId, rootComponentId, flattenDisplayJSON };
    });
    copies.push({ sourceCanvasId: canvasId, targetCanvasId: canvasId, displayJSONs });
    records.applyModeStyle(canvasId, { mode });
  }
  records.data = loaded;
  for (const [canvasId, { displays }] of Object.entries(loaded)) {
    // Set here, as older versions of the app don't store this field, and don't update it when they change the material.
    for (const display of Object.values(displays)) display.plansOf = records.plansOf(canvasId);
    limitSpeeds(records, canvasId);
  }
  for (const request of copies) setDisplays(records, request);
  logger.log('=> dataSource set ProjectData', records.data);
}

/** The displays that can still be read if the project was damaged. Defaults replace the rest. */
function readDisplays(stored: unknown): [string, DisplayProcessing][] {
  const displays = Object.entries(recordsIn(stored instanceof Map ? Object.fromEntries(stored) : stored));
  for (const [, display] of displays) {
    const data = recordsIn(display.data);
    display.data = data;
    for (const entry of Object.values(data)) {
      if (isRecord(entry.parameter)) entry.parameter = recordsIn(entry.parameter);
      else delete entry.parameter;
    }
  }
  return displays as unknown as [string, DisplayProcessing][];
}

function recordsIn(value: unknown): Record<string, PlainRecord> {
  const entries = isRecord(value) ? Object.entries(value) : [];
  return Object.fromEntries(entries.filter((entry): entry is [string, PlainRecord] => isRecord(entry[1])));
}

/** Chooses the official plan already. Its values follow when the material library is loaded. */
function fillEmptyDisplay(display: DisplayProcessing, types: ProcessingTypeEntry[], table: TypeTable): void {
  const entries = Object.entries(table.defaults).map(([type, defaults]) => [
    type,
    { materialType: MaterialType.OFFICIAL, parameter: { customize: copyData(defaults) } },
  ]);
  Object.assign(display, {
    data: Object.fromEntries(entries),
    // If the machine offers no type, the old one stays, as the user may turn to another machine.
    processingType: types.find(({ isFill }) => isFill === display.isFill)?.value ?? display.processingType,
  });
}

/** Makes sure that the mode offers the type, and that it suits the display, which may have been filled since. */
function restoreType(
  display: DisplayProcessing,
  types: ProcessingTypeEntry[],
  liveDisplay: DisplayJSON,
  setIds: ReadonlySet<string>,
): void {
  const isOffered = types.some(({ value }) => value === display.processingType);
  const fitting = isOffered ? undefined : typeForFill(types, isFilled(liveDisplay));
  if (fitting) moveToType(display, fitting.value);
  // The canvas shows the type that is stored. An older version of the app may have changed the mode since the type was replaced.
  if (types.some(({ value }) => value === display.replacedType?.from)) delete display.replacedType;
  const entry = entryOf(display);
  if (!isValueOf(MaterialType, entry.materialType) && !setIds.has(entry.materialType)) {
    entry.materialType = MaterialType.CUSTOMIZE;
  }
  fitFill(display, types, liveDisplay);
}

/** Older projects store this flag in the entries. */
function restoreFlag(display: DisplayProcessing): void {
  const hadFlag = display.processIgnore !== undefined;
  for (const [, entry] of entriesOf(display)) {
    const older = entry as { processIgnore?: boolean };
    if (hadFlag || older.processIgnore === undefined) continue;
    display.processIgnore ||= older.processIgnore;
    delete older.processIgnore;
  }
  display.processIgnore ??= false;
}
