import { Container } from 'pixi.js';
import { copyData } from '@/common/plain-data';
import { isRecord } from '@/common/records';
import { copiedMask } from '../displays/bitmap/copied-mask';
import type { Display } from '../displays/display';
import { createDisplayFn } from '../displays/factory';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import type { CanvasContext } from './canvas-context';
import { regroupWithNewTags } from './group-tags';
import type { GroupMap } from './tables';

export interface BuildRequest {
  displayJSONs: readonly DisplayPatch[];
  createNewID?: boolean;
  /** Chooses displays that get a new id though the others keep theirs. */
  needsNewID?(record: DisplayPatch): boolean;
  createNewGroupTag?: boolean;
  /** The groups that are kept, under new tags. All other displays leave their groups. */
  groupTags?: readonly string[];
  groupMap?: GroupMap;
  forceUpdateCompProcessId?: boolean;
  setSourceIdFromOriginId?: boolean;
  updateChildrenID?: boolean;
  onCreateNewId?(newId: string, oldId: string): void;
}

/** Stands in for the world, as the displays aren't on the canvas yet. */
const WORLD = new Container();

/** Makes displays from records without adding them to the canvas. Records that can't be built are left out. */
export function buildDisplays(context: CanvasContext, request: BuildRequest): Display[] {
  const displays: Display[] = [];
  for (const record of request.displayJSONs) {
    const display = buildDisplay(context, record, request);
    if (display) displays.push(display);
  }
  if (request.createNewGroupTag ?? true) regroup(context, displays, request);
  return displays;
}

function buildDisplay(
  { config, services }: CanvasContext,
  source: DisplayPatch,
  request: BuildRequest,
): Display | undefined {
  const { forceUpdateCompProcessId, setSourceIdFromOriginId = true } = request;
  const record: DisplayPatch = { ...source, viewType: config.displayConfig.viewType };
  const createNewID = request.createNewID || request.needsNewID?.(record);
  if (createNewID) {
    const oldId = record.id!;
    if (setSourceIdFromOriginId) record.sourceId = oldId;
    record.id = services.newId();
    request.onCreateNewId?.(record.id, oldId);
    Object.assign(record, copiedMask(record, services.newId));
  }
  if (record.type === DisplayType.COMPONENT) {
    const own =
      createNewID || forceUpdateCompProcessId ? replaceKComponentProcessId(record, services.newId) : record;
    const { offsetX: x, offsetY: y } = own;
    // Parts need ids of their own. If they shared one, a job would give all of them the same settings.
    const { updateChildrenID = createNewID } = request;
    const component = createDisplayFn(DisplayType.COMPONENT, { ...own, x, y, updateChildrenID });
    // Only the parts take over the settings of the original's process. The component itself is a copy of the original.
    if (component && own.sourceId !== record.sourceId)
      Object.assign(component, { sourceId: record.sourceId, partsSourceId: own.sourceId });
    return component;
  }
  const display = createDisplayFn(record.type!, record);
  if (display) placeByRecord(display, record);
  return display;
}

/** Places the display again: `x` and `y` of a record are the corner of its box, but building takes them as its origin. */
function placeByRecord(display: Display, { x, y }: DisplayPatch): void {
  if (Number.isFinite(x) && Number.isFinite(y)) display.placeAt({ x: x!, y: y! }, WORLD);
}

/** Takes pasted and imported displays out of the groups on the canvas. */
function regroup({ scene, services }: CanvasContext, displays: Display[], request: BuildRequest): void {
  const { groupTags = [], groupMap = scene.groupMap } = request;
  const kept = displays.filter(({ groupTag }) => groupTags.includes(groupTag));
  for (const display of displays) if (!groupTags.includes(display.groupTag)) display.groupTag = '';
  regroupWithNewTags(kept, groupMap, scene.groupMap, services.newId);
}

/** Gives the parts of a component new process ids, so that a copy can have settings of its own. */
export function replaceKComponentProcessId<R extends DisplayPatch>(record: R, newId: () => string): R {
  const effectData = record.effectData as { displayProcessConfigMap?: Record<string, unknown> } | undefined;
  const oldIds = Object.keys(effectData?.displayProcessConfigMap ?? {});
  if (oldIds.length === 0) return record;

  const newIds = new Map(oldIds.map((id) => [id, newId()]));
  const replaceIn = (value: unknown): void => {
    if (Array.isArray(value)) value.forEach(replaceIn);
    if (!isRecord(value)) return;
    const { processId } = value;
    if (typeof processId === 'string' && newIds.has(processId)) {
      value.processId = newIds.get(processId);
      value.sourceId = processId;
    }
    Object.values(value).forEach(replaceIn);
  };
  const copy = copyData(record);
  replaceIn(copy);
  const settings = copy.effectData as { displayProcessConfigMap: Record<string, unknown> };
  settings.displayProcessConfigMap = Object.fromEntries(
    Object.entries(settings.displayProcessConfigMap).map(([id, config]) => [newIds.get(id)!, config]),
  );
  return copy;
}
