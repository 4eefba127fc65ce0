import { Container } from 'pixi.js';
import type { AddOptions, CanvasContext } from '../../core/canvas-context';
import { followProject } from '../../core/follow-project';
import { prepareDisplay } from '../../core/prepare-display';
import { removeDisplays } from '../../core/remove-displays';
import { isGroupTag } from '../../core/tables';
import { Display } from '../../displays/display';
import { removeInvalidDisplays, type Transformed } from '../../displays/display-tree';
import { matrixIn, setTransformFromMatrix } from '../../displays/transforms';
import type { Steps } from '../../geometry/steps';
import { createGroup } from '../../selection/groups';
import type { DisplayJSON, DisplayPatch } from '../../vocab/display-json';
import { runInSlices } from '../slices';
import {
  type LoadedResource,
  type LoaderOptions,
  loadResourceBySource,
  loadResourceByType,
} from '../svg/loaders';
import { leavesOf } from '../svg/svg-scene';
import { type PlaceOptions, placeDisplay } from './place-display';

export interface ResourceOptions extends PlaceOptions {
  /** Set on every new display. */
  displayJSON?: DisplayPatch;
  resourceOrigin?: string;
  /** Runs before anything is added to the canvas, as the user may have to choose fonts first. */
  beforePlace?(found: { lossFonts?: Set<string> }): unknown;
  ignoreUpdateZOrder?: boolean;
}

export interface Resource {
  sourceData: LoaderOptions['source'];
  options?: ResourceOptions;
}

function takeLeaves(root: Container): Display[] {
  return removeInvalidDisplays(root instanceof Display ? [root] : leavesOf(root)).validDisplays;
}

function discard({ root, leaves }: Pick<Loaded, 'root' | 'leaves'>): void {
  const stage = root.parent ?? leaves[0]?.parent;
  for (const part of [...leaves, root, stage]) if (part && !part.destroyed) part.destroy({ children: true });
}

/**
 * Draws the loaded displays in a hidden container of the world, one after the other. The user can go on working, and sees a
 * large drawing only when it is complete.
 */
function* drawLeaves(
  { config, view }: CanvasContext,
  root: Container,
  leaves: Display[],
  isOpen: () => boolean,
): Steps<void> {
  const stage = view.addChild(new Container({ visible: false, eventMode: 'none' }));
  stage.addChild(root);
  const places = leaves.map((leaf) => matrixIn(leaf, stage));
  // All at once, as removing them one by one would move all that follow each time.
  for (const parent of new Set(leaves.map((leaf) => leaf.parent))) parent?.removeChildren();
  for (const [at, leaf] of (leaves as Transformed[]).entries()) {
    yield;
    if (!isOpen()) return;
    setTransformFromMatrix(leaf, places[at]!);
    stage.addChild(leaf);
    prepareDisplay(leaf, config.displayConfig);
    leaf.transformCommit?.('scale');
  }
  if (!leaves.includes(root as Display)) root.destroy({ children: true });
}

/** Returns whether the project is still open, so that the displays can be added. */
async function prepareLeaves(
  context: CanvasContext,
  root: Container,
  leaves: Display[],
  isOpen: () => boolean,
): Promise<boolean> {
  if (isOpen()) await runInSlices(drawLeaves(context, root, leaves, isOpen));
  if (isOpen()) {
    // The user may have started another edit meanwhile.
    context.modes.finishCurMode();
    return true;
  }
  discard({ root, leaves });
  return false;
}

/** Adds the drawn displays to the canvas, as a group if there are several. Only to be called inside of a change. */
function addLeaves(
  context: CanvasContext,
  leaves: Display[],
  { displayJSON, resourceOrigin, ignoreUpdateZOrder }: ResourceOptions,
  add: AddOptions,
): void {
  const { scene } = context;
  const stage = leaves[0]!.parent;
  stage?.removeChildren();
  stage?.destroy();
  const patch = { ...displayJSON, ...(resourceOrigin === undefined ? {} : { resourceOrigin }) };
  const action = (display: Display) => display.parseJSON(patch);
  scene.add(leaves, { autoSelected: false, ignoreUpdateZOrder, beforeActions: [{ action }], ...add });
  if (leaves.length > 1) createGroup(context, leaves, { autoSelected: false });
}

const groupTagsOf = (displays: readonly Display[]) => [
  ...new Set(displays.map(({ groupTag }) => groupTag).filter(isGroupTag)),
];

/** Loads a drawing or a picture, adds it to the canvas and selects it. */
export async function loadResource(
  context: CanvasContext,
  name: string,
  loaderOptions: LoaderOptions,
  options: ResourceOptions = {},
): Promise<DisplayJSON[]> {
  const { changes, modes, scene, selection } = context;
  const isOpen = followProject(context);
  modes.finishCurMode();
  const loaded = await loadResourceByType(name, loaderOptions);
  if (!loaded?.result) throw new Error(`load res error, loader name: ${name}.`);
  const { result: root } = loaded;
  const leaves = takeLeaves(root);
  if (leaves.length === 0) {
    if (!root.destroyed) root.destroy({ children: true });
    selection.clear();
    return [];
  }
  await options.beforePlace?.({ lossFonts: 'lossFonts' in loaded ? loaded.lossFonts : undefined });
  if (!(await prepareLeaves(context, root, leaves, isOpen))) return [];
  const { width, height } = loaderOptions as { width?: number; height?: number };
  const { needRecord } = options;
  changes.run({ type: 'add', displays: leaves, needRecord }, () => {
    addLeaves(context, leaves, options, {});
    selection.select(leaves, groupTagsOf(leaves));
    placeDisplay(context, { width, height, ...options });
  });
  return leaves.map((leaf) => scene.record(leaf));
}

type Loaded = { root: Container; leaves: Display[]; options: ResourceOptions };

/** Undefined if another project has been opened meanwhile. */
async function loadAll(
  context: CanvasContext,
  resources: readonly Resource[],
): Promise<Loaded[] | undefined> {
  const isOpen = followProject(context);
  const loaded: Loaded[] = [];
  for (const { sourceData, options = {} } of resources) {
    const resource: LoadedResource | undefined = await loadResourceBySource({
      source: sourceData,
    } as LoaderOptions);
    const root = resource?.result ?? new Display();
    const leaves = resource?.result ? takeLeaves(root) : [];
    if (leaves.length > 0) await prepareLeaves(context, root, leaves, isOpen);
    loaded.push({ root, leaves, options });
  }
  if (isOpen()) return loaded;
  loaded.forEach(discard);
  return undefined;
}

/** Only to be called inside of a change. */
function addAll(context: CanvasContext, loaded: readonly Loaded[]): void {
  for (const { root, leaves, options } of loaded) {
    if (leaves.length === 0) {
      if (!root.destroyed) root.destroy({ children: true });
      continue;
    }
    addLeaves(context, leaves, options, { needEmit: false });
    placeDisplay(context, { query: leaves, needRecord: false, ...options });
  }
}

/**
 * Loads resources and returns the displays of each one; the list is empty if it couldn't be read. Nothing is announced or
 * recorded.
 */
export async function loadResources(
  context: CanvasContext,
  resources: readonly Resource[],
): Promise<Display[][]> {
  context.modes.finishCurMode();
  const loaded = await loadAll(context, resources);
  if (!loaded) return [];
  context.changes.run({ type: 'add', displays: [], needRecord: false, needEmit: false }, () =>
    addAll(context, loaded),
  );
  return loaded.map(({ leaves }) => leaves);
}

/** Replaces displays. The old ones stay until the new ones are loaded, so a resource that can't be read replaces nothing. */
export async function replaceWithResources(
  context: CanvasContext,
  { originIds, resArr }: { originIds: readonly string[]; resArr: readonly Resource[] },
): Promise<DisplayJSON[][]> {
  const { changes, events, id: canvasId, modes, scene, selection } = context;
  modes.finishCurMode();
  const findOld = () => scene.query({ scope: 'all', ids: originIds });
  const wasThere = findOld().length > 0;
  const loaded = await loadAll(context, resArr);
  if (!loaded) return [];
  if (wasThere && findOld().length === 0) {
    // The user has tapped twice, or has removed the old displays meanwhile.
    loaded.forEach(discard);
    return [];
  }
  const displays = loaded.flatMap(({ leaves }) => leaves);
  if (displays.length === 0) throw new Error('Nothing could be loaded in place of the old displays');
  changes.run({ type: 'add', displays }, () => {
    const old = findOld();
    if (old.length > 0) removeDisplays(context, old, { needEmit: false });
    addAll(context, loaded);
    selection.select(displays, groupTagsOf(displays));
  });
  const records = loaded.map(({ leaves }) => leaves.map((leaf) => scene.record(leaf, { texture: true })));
  const info = { canvasId, fromProjectInit: false, formHistory: false, sourceCanvasId: '' };
  events.emit('NEW_DISPLAYS_ADDED', records.flat(), info);
  return records;
}
