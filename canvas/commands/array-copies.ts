import {
  type BatchCreateType,
  BatchCreator,
  type LinearOptions,
  type RadialOptions,
} from '../components/batch-creator';
import { buildDisplays } from '../core/build-displays';
import type { CanvasContext } from '../core/canvas-context';
import type { Display } from '../displays/display';
import { keepWorthy } from '../displays/display-tree';
import { boundsToRect } from '../geometry/rects';
import { createGroup } from '../selection/groups';
import type { DisplayJSON } from '../vocab/display-json';
import { SubEditMode } from '../vocab/tools';
import { putOnTop, replaceDisplays } from './replace-displays';

export interface ArrayResult {
  /** The records of the copies. Empty if the array was cancelled. */
  res: DisplayJSON[];
  matrixResult: string[][];
  descriptionResult: string[];
}

type Entering = Display & {
  getCanvasAction?(action: object): void;
  updateRelativeEleTransform?(getContainer: () => object): void;
};

/** Copies of the selection in a grid or around a point. They are previewed above the design, then replace the selection. */
export class ArrayCopies {
  readonly creator: BatchCreator<Display>;
  /** The displays that are hidden during the preview. Only `renderable` is switched, so this is neither saved nor undone. */
  private sources: Display[] = [];
  /** The edit mode in which the preview was made. In another mode the copies are dropped. */
  private mode: object | null = null;

  constructor(private readonly context: CanvasContext) {
    this.creator = new BatchCreator<Display>(context.services.newId);
  }

  get isOpen(): boolean {
    return this.sources.length > 0;
  }

  preview(kind: BatchCreateType, params: LinearOptions | RadialOptions): void {
    const { creator, context } = this;
    const { scene, selection, view } = context;
    const { displays, transformer } = selection;
    // When the edit of a mask ends, the picture and its mask are joined again. So neither may be replaced by copies.
    if (context.modes.curSubEditModeName === SubEditMode.BITMAP_MASK) return;
    if (displays.length === 0 || displays.some(({ isPart }) => isPart)) return;
    this.showSources();
    this.sources = [...displays];
    this.mode = context.modes.curSubEditMode;
    for (const source of displays) source.renderable = false;
    creator.reset();
    const records = displays.map((display) => scene.record(display, { texture: true }));
    const box = boundsToRect(transformer.worldGroupBounds);
    for (const copy of creator.create(kind as 'createLinerArrays', records, box, params as LinearOptions)) {
      const built = buildDisplays(context, {
        displayJSONs: copy,
        forceUpdateCompProcessId: true,
        updateChildrenID: true,
      });
      // Drops empty texts, which undo and redo could not restore.
      const copies = keepWorthy(built);
      scene.prepare(copies);
      for (const display of copies as Entering[]) {
        // Not selectable during the preview.
        display.interactive = false;
        view.tempLayer.addChild(display);
        display.getCanvasAction?.(scene.canvasAction);
        display.updateRelativeEleTransform?.(() => view);
      }
      creator.appendToTemp(copies);
    }
  }

  private showSources(): void {
    for (const source of this.sources.splice(0)) if (!source.destroyed) source.renderable = true;
  }

  finish(isCancelled: boolean, isGrouped: boolean): ArrayResult {
    const { creator, context } = this;
    const sources = this.sources.filter(({ destroyed }) => !destroyed);
    const copies = creator.temp.filter(({ destroyed }) => !destroyed);
    const isSameMode = this.mode === context.modes.curSubEditMode;
    const isTaken = !isCancelled && isSameMode && copies.length > 0 && sources.length > 0;
    this.showSources();
    creator.clearTemp(!isTaken);
    if (isTaken) this.take(sources, copies, isGrouped);
    const res = isTaken ? copies.map((copy) => context.scene.record(copy)) : [];
    const { matrixResult, descriptionResult } = creator;
    creator.reset();
    return { res, matrixResult, descriptionResult };
  }

  private take(old: Display[], copies: Display[], isGrouped: boolean): void {
    const { scene } = this.context;
    const arrange = () => {
      if (!isGrouped) return [];
      putOnTop(scene, copies);
      if (copies.length < 2) return [];
      return [createGroup(this.context, copies, { needRecord: false, autoSelected: false })!];
    };
    replaceDisplays(this.context, 'batch_create', { old, next: copies, arrange });
  }
}
