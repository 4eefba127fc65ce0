/*
 * Turns the outlines of several displays into a single display, either as a boolean union or,
 * without one, as a compound path. A union is computed at once or as a cancellable task, and its
 * display takes colours and style from the lowest source display. The present outline and the
 * pending task are shared state: a newer merge or a clear cancels the task, and the outline is
 * destroyed when another takes its place. Callers read the outline after a merge has returned
 * true.
 */
import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { BoolOp, type BoolResult, type BoolTask, boolOp } from '../../geometry/bool-op';
import { boolService } from '../../geometry/bool-service';
import { loadPathGeometryKit } from '../../kit/path-kit';
import type { DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';
import { buildCompoundPathDisplay, displaysToPathInfos } from '../compound-path';
import type { Display } from '../display';
import type { OutlinedDisplay } from '../display-paths';
import { createDisplayFn } from '../factory';
import { getDisplayStyleRecord } from '../style-record';

const log = createTaggedLogger('[text]');

type MakeDisplay = (record: DisplayPatch) => Display | undefined;

/** Merges the signs of a text into one outline, and keeps that. */
export class WeldModule {
  /**
   * The newest asynchronous merge, or undefined if none is pending. Its identity tells a finishing
   * merge whether it still counts.
   */
  private lastWeldTask?: BoolTask;
  private result: Display[] = [];

  constructor(
    private readonly makeDisplay: MakeDisplay = (record) => createDisplayFn(DisplayType.PATH, record),
  ) {}

  /** One display or none. */
  get weldSVG(): readonly Display[] {
    return this.result;
  }

  get isWeldCompute(): boolean {
    return !!this.lastWeldTask;
  }

  /** The outline is in the container's coordinates. Returns whether there is a new one. */
  async weld(
    displays: readonly OutlinedDisplay[],
    container: Container,
    unite = true,
    styleOverrides: DisplayPatch = {},
  ): Promise<boolean> {
    // An empty list ends here, so the present outline and a pending merge stay as they are.
    if (!this.canStart(displays)) return false;
    if (!unite) return this.join(displays, container, { enableFill: false });
    this.lastWeldTask?.cancelTask();
    const task = boolService().bool({
      op: BoolOp.UNION,
      pathInfos: displaysToPathInfos(displays, container),
    });
    // Stored before the first wait, so that a call made while the kit loads can already cancel
    // this merge.
    this.lastWeldTask = task;
    try {
      await loadPathGeometryKit();
      const union = await task.runTask();
      // A cancelled merge may still finish, and must not replace a newer result.
      if (this.lastWeldTask !== task) return false;
      this.lastWeldTask = undefined;
      return this.show(union, displays, styleOverrides);
    } catch (error) {
      // If a merge fails after it was cancelled or overtaken, the newer outline must stay, so only
      // the current task reaches the cleanup.
      return this.lastWeldTask === task && this.fail(error);
    }
  }

  weldSync(
    displays: readonly OutlinedDisplay[],
    container: Container,
    unite = true,
    styleOverrides: DisplayPatch = {},
  ): boolean {
    if (!this.canStart(displays)) return false;
    if (!unite) return this.join(displays, container);
    this.cancel();
    try {
      const union = boolOp({ op: BoolOp.UNION, pathInfos: displaysToPathInfos(displays, container) });
      return this.show(union, displays, styleOverrides);
    } catch (error) {
      return this.fail(error);
    }
  }

  /** Drops the present outline, as it belongs to an older text and must not be cut instead of the new one. */
  private fail(error: unknown): false {
    log.error('weld error:', error);
    this.clear();
    return false;
  }

  clear(): void {
    this.cancel();
    this.replace([]);
  }

  private canStart(displays: readonly Display[]): boolean {
    if (displays.length === 0) log.warn('weld group is empty');
    return displays.length > 0;
  }

  private cancel(): void {
    this.lastWeldTask?.cancelTask();
    this.lastWeldTask = undefined;
  }

  private join(displays: readonly OutlinedDisplay[], container: Container, record?: DisplayPatch): boolean {
    const joined = buildCompoundPathDisplay(displays, container, record, undefined, this.makeDisplay);
    // Also cancels a pending union, which could otherwise finish later and replace the joined
    // outline.
    this.clear();
    this.result = joined ? [joined] : [];
    return !!joined;
  }

  private show(
    { dPath, fillRule }: BoolResult,
    displays: readonly Display[],
    styleOverrides: DisplayPatch,
  ): boolean {
    const model = lowest(displays);
    const { fillColor, lineColor, viewType } = model.config;
    // Later entries win: the style record goes over the two colours, the overrides go over both,
    // and the view type can't be overridden.
    const welded = this.makeDisplay({
      dPath,
      fillRule,
      graphicX: 0,
      graphicY: 0,
      fillColor,
      lineColor,
      ...getDisplayStyleRecord(model),
      ...styleOverrides,
      viewType,
    });
    if (welded) this.replace([welded]);
    return !!welded;
  }

  private replace(displays: Display[]): void {
    // The outline is handed out to callers, so it may already have been destroyed elsewhere.
    for (const display of this.result) if (!display.destroyed) display.destroy({ children: true });
    this.result = displays;
  }
}

/** The display with the lowest place. Of several, the last one is preferred. */
function lowest(displays: readonly Display[]): Display {
  const last = displays.at(-1)!;
  // Only a strictly lower place displaces the last display, so places 2, 1, 1 give the third. The
  // list must not be empty.
  return displays.reduce((found, display) => (display.zOrder < found.zOrder ? display : found), last);
}
