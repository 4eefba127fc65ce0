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

/** How the parts of components are worked on, by process id. */
export type ProcessConfigMap = Record<string, unknown>;

/** A canvas as the host stores it. */
export interface ProjectRecord<D = DisplayJSON> {
  id: string;
  title: string;
  layerData: LayerMap;
  groupData: GroupMap;
  /** From the top down. */
  displays: D[];
  extendInfo: { version?: string; displayProcessConfigMap?: ProcessConfigMap; rulerPluginData?: unknown };
}

export interface ProjectExportOptions {
  /** With the pictures. */
  texture?: boolean;
  /** "1.x" for the older format. */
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

/** What the canvas keeps for projects only. */
export interface ProjectState {
  processConfigs: ProcessConfigMap;
}

interface Ruler {
  exportData?(): unknown;
  importData?(data: unknown): void;
}

const OLDER_FORMAT = '1.x';

const rulerOf = ({ plugins }: CanvasContext) => plugins.find('ruler') as unknown as Ruler | undefined;

const displaysFromTop = ({ scene }: CanvasContext) => scene.query().sort((one, other) => byOrder(other, one));

const recordsFromTop = (context: CanvasContext, options: { texture: boolean }) =>
  displaysFromTop(context).map((display) => context.scene.record(display, options));

export function displayRecords(context: CanvasContext, options = { texture: true }): DisplayJSON[] {
  return readFinishedDesign(context, () => recordsFromTop(context, options));
}

/** Nothing in it changes with the canvas. What is being edited is in it as if the edit ended now. */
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
      ...(ruler ? { rulerPluginData: ruler.exportData?.() } : {}),
    },
  });
}

/** The canvas becomes that of the project, and takes nothing from the record but copies. */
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
  // Where a design is already, the project is added to it.
  const isAdded = scene.query().length > 0;
  // A template ends nothing, even on an empty canvas: a photo may still be on its way there.
  if (!isAdded && !needRecord && fromProjectInit) {
    scene.project = {};
    history.stack.clear();
  }
  // Without a step of its own, undo and redo of the others would take it away again.
  const isStep = needRecord || history.canUndo || history.canRedo;
  const { id, title, layerData, groupData, displays, extendInfo } = copyData(project);
  Object.assign(context, { id });
  Object.assign(events, { id, name: title });
  const groupMap = soundEntries(groupData);
  // What that design has of its own stays, such as hidden layers. Copies of its groups don't join them.
  scene.layerMap = { ...soundEntries(layerData), ...(isAdded && scene.layerMap) };
  if (!isAdded) scene.groupMap = groupMap;
  const groups = { createNewGroupTag: isAdded, groupTags: Object.keys(groupMap), groupMap };
  if (Array.isArray(displays)) {
    for (const record of displays) if (record?.filterList_V2) joinFilters(record);
    if (isAdded) {
      // On top of that design.
      const top = topOrder(scene.query());
      for (const entry of [...displays, ...Object.values(groupMap)])
        if (entry) entry.zOrder = top + (entry.zOrder ?? 0);
    }
    const notice = { needEmit, fromProjectInit, formHistory, sourceCanvasId };
    const places = { ...groups, autoSelected: false, ignoreUpdateZOrder: true };
    // Of two photos with one id, jobs would burn the same one in both places.
    const taken = new Set(scene.query().map((display) => display.id));
    const needsNewID = ({ id = '' }: DisplayPatch) => taken.has(id);
    importRecords(context, displays, { ...notice, ...places, createNewID, needsNewID, needRecord: isStep });
  }
  const { rulerPluginData, displayProcessConfigMap } = extendInfo ?? {};
  if (rulerPluginData !== undefined) rulerOf(context)?.importData?.(rulerPluginData);
  state.processConfigs = { ...displayProcessConfigMap, ...(isAdded && state.processConfigs) };
  // Undo leads back to the project as it was opened.
  if (!isStep) history.record(scene.query(), {}, { needRecord: false });
}
