import { copyData } from '@/common/plain-data';
import { importRecords } from '../../commands/paste';
import type { CanvasContext } from '../../core/canvas-context';
import { byOrder, topOrder } from '../../core/display-order';
import { endEdit } from '../../core/end-edit';
import { readFinishedDesign } from '../../core/finished-design';
import type { GroupMap, LayerMap } from '../../core/tables';
import type { Display } from '../../displays/display';
import type { DisplayJSON, DisplayPatch } from '../../vocab/display-json';
import { hideWithGroup, isComposed } from '../output-displays';
import { CanvasJsonAdapter } from './json-adapter';
import { joinFilters, soundEntries } from './update-project';

/** The settings of components' parts, by process id. */
export type ProcessConfigMap = Record<string, unknown>;

/** A canvas in the form in which the host stores it. */
export interface ProjectRecord<D = DisplayJSON> {
  id: string;
  title: string;
  layerData: LayerMap;
  groupData: GroupMap;
  /** From the top to the bottom. */
  displays: D[];
  extendInfo: { version?: string; displayProcessConfigMap?: ProcessConfigMap; rulerPluginData?: unknown };
}

export interface ProjectExportOptions {
  /** Includes the pictures. */
  texture?: boolean;
  /** "1.x" selects the older format. */
  version?: string;
  isConvertCanvasJSON?: boolean;
}

export interface ProjectImportOptions {
  formHistory?: boolean;
  needEmit?: boolean;
  createNewID?: boolean;
  needRecord?: boolean;
  fromProjectInit?: boolean;
  sourceCanvasId?: string;
}

/** State that the canvas keeps only for its projects. */
export interface ProjectState {
  processConfigs: ProcessConfigMap;
  /** The guide lines of the opened project. An editor without rulers saves them unchanged for those that have them. */
  rulerData?: unknown;
}

interface Ruler {
  exportPluginData?(): unknown;
  importPluginData?(data: unknown): void;
}

const OLDER_FORMAT = '1.x';

const rulerOf = ({ plugins }: CanvasContext) => plugins.find('ruler') as unknown as Ruler | undefined;

const displaysFromTop = ({ scene }: CanvasContext) => scene.query().sort((one, other) => byOrder(other, one));

const recordsFromTop = (context: CanvasContext, options: { texture: boolean }) =>
  displaysFromTop(context).map((display) => context.scene.record(display, options));

export function displayRecords(context: CanvasContext, options = { texture: true }): DisplayJSON[] {
  return readFinishedDesign(context, () => recordsFromTop(context, options));
}

/**
 * Returns a copy that doesn't change with the canvas. If something is being edited, the copy is as if the edit ended now.
 */
export function exportProject(
  context: CanvasContext,
  state: ProjectState,
  options?: ProjectExportOptions,
): ProjectRecord {
  return readFinishedDesign(context, () => projectRecord(context, state, options));
}

function olderRecords({ scene, view }: CanvasContext, display: Display): DisplayJSON[] {
  const records = CanvasJsonAdapter.getInstance().adaptToVyxData([display], { relativeEle: view });
  return isComposed(display) ? hideWithGroup(records, scene.groupMap[display.groupTag]) : records;
}

function projectRecord(
  context: CanvasContext,
  state: ProjectState,
  { texture = true, version = '', isConvertCanvasJSON = true }: ProjectExportOptions = {},
): ProjectRecord {
  const { events, id, scene } = context;
  const records = () => {
    if (version === OLDER_FORMAT)
      return displaysFromTop(context).flatMap((display) => olderRecords(context, display));
    const current = recordsFromTop(context, { texture });
    return isConvertCanvasJSON ? CanvasJsonAdapter.getInstance().convertCanvasJSON(current) : current;
  };
  const ruler = rulerOf(context);
  const canvas = events as unknown as { name: string; version: string };
  return copyData({
    id,
    title: canvas.name,
    layerData: scene.layerMap,
    groupData: scene.groupMap,
    displays: records(),
    extendInfo: {
      version: canvas.version,
      displayProcessConfigMap: state.processConfigs,
      rulerPluginData: ruler ? ruler.exportPluginData?.() : state.rulerData,
    },
  });
}

/** Loads a project into the canvas. The record is copied, so it doesn't change later. */
export function importProject(
  context: CanvasContext,
  state: ProjectState,
  project: ProjectRecord<DisplayPatch>,
  {
    formHistory = false,
    needEmit = true,
    createNewID = false,
    needRecord = false,
    fromProjectInit = true,
    sourceCanvasId = '',
  }: ProjectImportOptions = {},
): void {
  const { events, history, scene } = context;
  endEdit(context, true);
  // If there already is a design, the project is added to it.
  const isAdded = scene.query().length > 0;
  // A template doesn't close the present project, even if the canvas is empty: a photo for it may still be loading.
  if (!isAdded && !needRecord && fromProjectInit) {
    scene.project = {};
    history.stack.clear();
  }
  // If there are other steps already, the import has to be a step, too. Otherwise undoing and redoing them would remove it.
  const isStep = needRecord || history.canUndo || history.canRedo;
  const { id, title, layerData, groupData, displays, extendInfo } = copyData(project);
  Object.assign(context, { id });
  Object.assign(events, { id, name: title });
  const groupMap = soundEntries(groupData);
  // The present design keeps its own layer settings, such as hidden layers. Imported groups don't join its groups.
  scene.layerMap = { ...soundEntries(layerData), ...(isAdded && scene.layerMap) };
  if (!isAdded) scene.groupMap = groupMap;
  const groups = { createNewGroupTag: isAdded, groupTags: Object.keys(groupMap), groupMap };
  if (Array.isArray(displays)) {
    for (const record of displays) if (record?.filterList_V2) joinFilters(record);
    if (isAdded) {
      // Moves the imported displays above the present design.
      const top = topOrder(scene.query());
      for (const entry of [...displays, ...Object.values(groupMap)])
        if (entry) entry.zOrder = top + (entry.zOrder ?? 0);
    }
    const notice = { needEmit, fromProjectInit, formHistory, sourceCanvasId };
    const places = { ...groups, autoSelected: false, ignoreUpdateZOrder: true };
    // If two photos had the same id, jobs would engrave the same one in both places.
    const taken = new Set(scene.query().map((display) => display.id));
    const needsNewID = ({ id = '' }: DisplayPatch) => taken.has(id);
    importRecords(context, displays, { ...notice, ...places, createNewID, needsNewID, needRecord: isStep });
  }
  const { rulerPluginData, displayProcessConfigMap } = extendInfo ?? {};
  if (rulerPluginData !== undefined) rulerOf(context)?.importPluginData?.(rulerPluginData);
  if (!isAdded) state.rulerData = rulerPluginData;
  state.processConfigs = { ...displayProcessConfigMap, ...(isAdded && state.processConfigs) };
  // Makes the opened project the state at which undo ends.
  if (!isStep) history.record(scene.query(), {}, { needRecord: false });
}
