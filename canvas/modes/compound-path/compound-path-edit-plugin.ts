import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import type { CanvasContext, Change } from '../../core/canvas-context';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import type { ChannelMessage } from '../../core/channels';
import type { Display } from '../../displays/display';
import { createDisplayFn } from '../../displays/factory';
import type { PathDisplay } from '../../displays/path-display';
import type { DisplayPatch } from '../../vocab/display-json';
import { DisplayType, PointEventsMode } from '../../vocab/display-types';
import type { ModeOptions } from '../edit-mode';
import { StageLight } from '../stage-light';
import { createContours, dressContour, isPath, joinContours, joinedPath, recallDisplays } from './contours';

export const COMPOUND_PATH_EDIT_CONFIG = {
  displayLayerAlpha: 0.3,
  completeRealTimeRenderMaxGraphicsPoints: 100_000,
} as const;

export const CompoundPathEditCommand = {
  START: 'StartCompoundPathEdit',
  END: 'EndCompoundPathEdit',
  ADD: 'CompoundPathEditAddPaths',
  REMOVE: 'CompoundPathEditRemovePaths',
} as const;

export const CompoundPathEditMessage = {
  START_EDIT: 'COMPOUND_PATH_EDIT_START_EDIT',
  END_EDIT: 'COMPOUND_PATH_EDIT_END_EDIT',
} as const;

export interface CompoundPathOptions extends ModeOptions {
  target?: Display | string;
  /** The contours' ids, if the edit is restored by undo or redo. */
  pathIds?: readonly string[];
  /** Restores the path if it was removed because all of its contours were deleted. */
  targetJSON?: DisplayPatch;
}

/** Developers set these on the global object. */
interface Switches {
  debugCompoundPathEdit?: boolean;
  COMPOUND_PATH_EDIT_ALLOW_REAL_TIME_RENDER?: boolean;
}
const switches = globalThis as Switches;
const log = createTaggedLogger('[ CompoundPath Edit ]');
const debug = (text: string) => {
  if (switches.debugCompoundPathEdit === true) log.log(text);
};

/**
 * Takes a path apart into a display for each contour, and joins them again at the end. The contours lie in the layer above
 * the design, where they can be selected, dragged and undone like any display.
 */
export class CompoundPathEditPlugin implements CanvasPlugin {
  readonly name = 'compoundPathEditPlugin';
  readonly type = 'build-in';
  target: PathDisplay | undefined;
  private readonly light: StageLight;
  /** The path's place in the order before the edit. */
  private zOrder = 0;
  /** The path's own text, which is restored if no contour has changed. */
  private original = { dPath: '', joined: '' };
  private isLive = false;

  constructor(private readonly context: CanvasContext) {
    this.light = new StageLight(context);
  }

  get actId(): string {
    return this.target?.id ?? '';
  }

  get paths(): Display[] {
    const { target } = this;
    if (!target) return [];
    // Previews in the same layer can't be pressed. This tells them apart from contours.
    const isContour = (child: Container) => isPath(child) && child.interactive && child !== target;
    return this.context.view.tempLayer.children.filter(isContour) as Display[];
  }

  startEditModeAction({ target, willRecord = true, pathIds, targetJSON }: CompoundPathOptions): void {
    debug('startEditMode');
    const { changes, selection, view } = this.context;
    const path = typeof target === 'string' ? this.findTarget(target, targetJSON) : target;
    if (!isPath(path)) return;
    selection.show([], []);
    this.target = path;
    this.zOrder = targetJSON?.zOrder ?? path.zOrder;

    if (typeof targetJSON?.dPath === 'string') path.updatePath({ dPath: targetJSON.dPath });
    this.original = { dPath: path.dPath, joined: joinedPath(path) };

    let contours: Display[] = [];
    const change: Change = { type: 'compound_path_enter', displays: () => [path, ...contours] };
    const record = () => this.describe(CompoundPathEditCommand.START, path, contours);
    changes.run({ ...change, needRecord: willRecord, record }, () => {
      contours = (pathIds && recallDisplays(this.context, pathIds)) ?? createContours(path, pathIds);
      debug('split to paths');
      this.light.lift(path, this.zOrder).dim(COMPOUND_PATH_EDIT_CONFIG.displayLayerAlpha);
      // Without a fill, the path isn't drawn, as its outline would cover the contours'. It isn't hidden by `visible`, as
      // undo would record that.
      Object.assign(path, { zOrder: -1, renderable: path.hasVisibleFill(), snapAble: false });
      for (const contour of contours) view.tempLayer.addChild(contour);
    });
    this.refresh();
  }

  /**
   * Finds the path. If it was removed with its last contour, it is restored from the history, or from the record made when
   * the edit ended.
   */
  private findTarget(id: string, record?: DisplayPatch): Display | undefined {
    const found = this.context.scene.find(id);
    if (found || !record) return found;
    const [known] = recallDisplays(this.context, [id]) ?? [];
    return known ?? createDisplayFn(DisplayType.PATH, { ...record, id });
  }

  endEditModeAction({ willRecord = true, autoSelected = true }: ModeOptions = {}): void {
    const { target, paths } = this;
    if (!target) return;
    debug('endEditMode');
    const { changes, events, scene, selection } = this.context;
    const data = { name: 'compoundPathEdit', stage: 'beforeEnd', data: { add: [{ id: target.id }] } };
    events.emit('MESSAGE_TO_MAIN', { eventName: 'OPERATION_EXEC', data });
    const record = this.describe(CompoundPathEditCommand.END, target, paths);
    this.render(true);
    const isValid = paths.length > 0 && target.isVaild();

    const change: Change = {
      type: 'compound_path_exit',
      displays: isValid ? [target] : [],
      attributes: 'path',
    };
    changes.run({ ...change, needRecord: willRecord, record }, () => {
      selection.show([], []);
      this.target = undefined;
      for (const contour of paths) contour.destroy();
      this.light.restore();
      Object.assign(target, { renderable: true, snapAble: true });
      if (isValid && autoSelected) selection.show([target], []);
      if (!isValid) {
        debug('remove target');
        const removed = scene.record(target);
        scene.remove([target]);
        events.emit('DISPLAYS_REMOVED', [removed], { canvasId: this.context.id });
      }
      scene.dropUnusedGroups();
    });
  }

  layDown(): () => void {
    const { target, paths } = this;
    if (!target) return () => {};
    const { dPath } = target;
    this.render(true);
    const lift = paths.length > 0 && target.isVaild() ? this.light.lower() : undefined;
    return () => {
      lift?.();
      if (target.dPath !== dPath) target.updatePath({ dPath });
    };
  }

  addPaths(displays: readonly Display[], { willRecord = true }: ModeOptions = {}): void {
    const { target, paths } = this;
    const added = displays.filter(isPath);
    if (!target || added.length === 0) return;
    const record = this.describe(CompoundPathEditCommand.ADD, target, added);
    const selectedIDs = added.map(({ id }) => id);
    const change = { displays: added, needRecord: willRecord, record: { ...record, selectedIDs } };
    this.context.changes.run(change, () => {
      let top = Math.max(0, ...paths.map(({ zOrder }) => zOrder));
      for (const contour of added) {
        dressContour(contour, 'Coutour');
        contour.zOrder = ++top;
        this.context.view.tempLayer.addChild(contour);
      }
    });
    this.followContours();
  }

  removePaths(displays: readonly Display[], { willRecord = true }: ModeOptions = {}): void {
    const { target, paths } = this;
    const removed = paths.filter((contour) => displays.includes(contour));
    if (!target || removed.length === 0) return;
    const { changes, scene } = this.context;
    const record = this.describe(CompoundPathEditCommand.REMOVE, target, removed);
    const selectedIDs = removed.map(({ id }) => id);
    changes.run({ displays: [], needRecord: willRecord, record: { ...record, selectedIDs } }, () =>
      scene.remove(removed),
    );
    this.followContours();
  }

  private describe(cmd: string, target: PathDisplay, contours: readonly Display[]) {
    const { original, zOrder } = this;
    const { isFill, layerColor, layerTag } = target;
    const data = {
      willRecord: false,
      autoSelected: false,
      target: target.id,
      targetJSON: { isFill, layerColor, layerTag, dPath: original.dPath, zOrder },
      pathIds: contours.map(({ id }) => id),
      isByHistory: true,
    };
    return { cmd, data: Object.freeze(data) };
  }

  /** Called when contours were added, removed or moved. */
  followContours(): void {
    this.refresh();
    this.render();
  }

  private refresh(): void {
    const { paths, target } = this;
    // If the path shows a fill, its contours can be pressed anywhere inside.
    const pointEvents = target?.hasVisibleFill() ? PointEventsMode.ALL : PointEventsMode.VISIBLE_PAINTED;
    for (const contour of paths) Object.assign(contour, { pointEvents, isContour: true });
    // Only counted when contours are added or removed, not while they are dragged.
    const count = () => paths.reduce((sum, path) => sum + (path as PathDisplay).countGraphicsPoints(), 0);
    this.isLive =
      switches.COMPOUND_PATH_EDIT_ALLOW_REAL_TIME_RENDER ??
      count() < COMPOUND_PATH_EDIT_CONFIG.completeRealTimeRenderMaxGraphicsPoints;
  }

  /**
   * Updates the path from its contours. A path without a fill isn't visible during the edit, so it is updated only at the
   * end.
   */
  private render(isForced = false): void {
    const { target, context, original } = this;
    if (!target || !(isForced || target.hasVisibleFill())) return;
    const joined = joinContours(this.paths, target, context.view);
    target.updatePath({ dPath: joined === original.joined ? original.dPath : joined });
    debug('updateActiveTarget');
  }

  /** Called at most once per frame. */
  onTransformerChange(): void {
    if (this.isLive) this.render();
  }

  onTransformerCommit(): void {
    this.render();
  }

  onMessage({ eventName, data }: ChannelMessage): void {
    const { options = {} } = (data ?? {}) as { options?: CompoundPathOptions };
    if (eventName === CompoundPathEditMessage.START_EDIT) this.startEditModeAction(options);
    if (eventName === CompoundPathEditMessage.END_EDIT) this.endEditModeAction(options);
  }
}
