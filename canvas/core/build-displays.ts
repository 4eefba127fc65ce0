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
  /** Those that get a new id though the others keep theirs. */
  needsNewID?(record: DisplayPatch): boolean;
  createNewGroupTag?: boolean;
  /** The groups that stay together, under new tags; all other displays leave theirs. */
  groupTags?: readonly string[];
  groupMap?: GroupMap;
  forceUpdateCompProcessId?: boolean;
  setSourceIdFromOriginId?: boolean;
  updateChildrenID?: boolean;
  onCreateNewId?(newId: string, oldId: string): void;
}

/** Stands for the world of a display that isn't on the canvas yet. */
const WORLD = new Container();

/** Displays from their records, not yet on the canvas. What cannot be built is left out. */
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
    // Of parts that shared an id, jobs would make all with the settings of one.
    const { updateChildrenID = createNewID } = request;
    const component = createDisplayFn(DisplayType.COMPONENT, { ...own, x, y, updateChildrenID });
    // The original's process is only for the parts to follow: the component itself is a copy of the original.
    if (component && own.sourceId !== record.sourceId)
      Object.assign(component, { sourceId: record.sourceId, partsSourceId: own.sourceId });
    return component;
  }
  const display = createDisplayFn(record.type!, record);
  if (display) placeByRecord(display, record);
  return display;
}

/** A record says where the corner of the display's box lies, and reading it puts the origin there. */
function placeByRecord(display: Display, { x, y }: DisplayPatch): void {
  if (Number.isFinite(x) && Number.isFinite(y)) display.placeAt({ x: x!, y: y! }, WORLD);
}

/** Pasted and imported displays share no group with those that are there. */
function regroup({ scene, services }: CanvasContext, displays: Display[], request: BuildRequest): void {
  const { groupTags = [], groupMap = scene.groupMap } = request;
  const kept = displays.filter(({ groupTag }) => groupTags.includes(groupTag));
  for (const display of displays) if (!groupTags.includes(display.groupTag)) display.groupTag = '';
  regroupWithNewTags(kept, groupMap, scene.groupMap, services.newId);
}

/** Gives the processes of a component's parts ids of their own, so that a copy can be set up differently. */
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
