/*
 * Gives commands and plugins access to the selection, and moves, flips, turns and resizes it by
 * matrices. All these changes end in the private `transform`, which expects a matrix in screen
 * coordinates, so distances and sizes given in world units are converted with the view's zoom
 * first. Moving and resizing pass on only the displays that aren't locked, while flipping and
 * turning take the whole group. No method here calls `commit` itself, so the caller does that
 * after the last step.
 */
import type { CanvasTransformer } from '../../core/canvas-transformer';
import type { TransformKind } from '../../core/operation-record';
import type { Display } from '../../displays/display';
import { calculateSelectedBox } from '../../displays/display-bounds';
import type { Transformed } from '../../displays/display-tree';
import { applyWorldMatrixToAll } from '../../displays/transforms';
import {
  invertMatrix,
  matrixOf,
  multiplyMatrices,
  rotationAboutPoint,
  scaling,
  translation,
} from '../../geometry/matrix';
import { OrientedBounds } from '../../geometry/oriented-bounds';
import { degToRad } from '../../geometry/points';
import { boundsToRect } from '../../geometry/rects';
import { resizableSides } from '../../geometry/sizes';
import type { Matrix } from '../../geometry/types';
import { filterTransformDisplays } from '../transform';
import { scaleStep } from './steps';
import { Transformer } from './transformer';

/**
 * Tells a missing value from 0, which is a valid coordinate.
 */
const isNumber = (value: unknown): value is number => typeof value === 'number';

/**
 * The selection's box, with functions for plugins and commands to transform the selection. Each step is announced, and
 * `commit` records them.
 */
export class SelectionTransformer extends Transformer implements CanvasTransformer {
  get selected(): readonly Display[] {
    return this.group;
  }

  set selected(displays: readonly Display[]) {
    // Anything but an array is ignored and leaves the selection as it was. The change goes through
    // the context's selection, not directly into `group`.
    if (Array.isArray(displays)) this.context.selection.select(displays);
  }

  get selectedIDs(): string[] {
    return this.context.selection.ids;
  }

  set selectedIDs(ids: string[]) {
    // The displays come in the scene's order, not in that of the ids. Ids without a display are
    // dropped.
    this.selected = this.context.scene.all().filter(({ id }) => ids.includes(id));
  }

  /** The displays to which a moved selection can be aligned. */
  get unSelected(): Display[] {
    const selected = new Set(this.group);
    return this.context.scene
      .all()
      .filter((display) => !selected.has(display) && (display as { snapAble?: boolean }).snapAble !== false);
  }

  clear(): void {
    // Does nothing while the option is off, which also applies to the call in `removeSelected`.
    if (this.options.enableClearSelected) this.context.selection.clear();
  }

  toggleEnableClearSelected(enableClearSelected: boolean): void {
    this.updateOptions({ enableClearSelected });
  }

  toggleEnableDBClick(enableDBClick: boolean): void {
    this.updateOptions({ enableDBClick });
  }

  /** Removes the selected displays. The caller has to record this. */
  removeSelected(): void {
    this.context.scene.remove([...this.group]);
    this.clear();
  }

  changeSelectLockRadio(isLocked: boolean): void {
    for (const display of this.group) display.lockRatio = isLocked;
  }

  /** In millimetres. Locked displays stay. */
  translateSelected({ deltaX = 0, deltaY = 0 }: { deltaX?: number; deltaY?: number }): void {
    const { zoom } = this.context.view;
    // At a zoom of 2, a distance of 10 becomes 20 pixels.
    this.transform(filterTransformDisplays(this.context), translation(deltaX * zoom, deltaY * zoom));
  }

  /** Also flips locked displays. */
  flipSelected({ flipX = false, flipY = false }: { flipX?: boolean; flipY?: boolean }): void {
    const { x, y } = calculateSelectedBox([...this.group], 0).center;
    const mirror = scaling(flipX ? -1 : 1, flipY ? -1 : 1);
    // Moves the centre to the origin, mirrors there and moves back, so the selection stays in
    // place. With the centre at 100, a point at 130 goes to 30, then -30, and ends at 70.
    this.updateSelectedTransform(matrixOf(translation(-x, -y), mirror, translation(x, y)));
  }

  rotateSelected(degrees: number): void {
    if (!isNumber(degrees)) return;
    const { center } = calculateSelectedBox([...this.group], 0);
    this.updateSelectedTransform(rotationAboutPoint(center, degrees));
    // The matrix takes degrees, but the box takes radians.
    this.updateGroupBounds(degToRad(degrees));
  }

  /** The matrix is in screen coordinates. */
  updateSelectedTransform(matrix: Matrix): void {
    this.transform(this.group, matrix);
  }

  /** In millimetres. The top-left corner stays in place. */
  updateGroupSize(toWidth?: number, toHeight?: number, isLocked = this.lockAspectRatio): void {
    if (!isNumber(toWidth) && !isNumber(toHeight)) return;
    // Has to come before `worldGroupBounds` is read, as the start size is taken from there.
    this.updateGroupBounds(0);
    const { limitSize, lockAspectRatio, options, context } = this;
    const { view } = context;
    const start = new OrientedBounds(boundsToRect(this.worldGroupBounds));
    const { width: oldWidth, height: oldHeight } = start.innerBounds;
    const { width, height } = resizableSides({ width: toWidth, height: toHeight }, start.innerBounds);
    // A side without a size, or with 0, stays as it is.
    const wanted = { width: width || oldWidth, height: height || oldHeight };
    // The width decides if both sides are given. A locked box of 100 by 50 with a new width of 200
    // gets a height of 100.
    if (isLocked && width) wanted.height = (width * oldHeight) / oldWidth;
    else if (isLocked && height) wanted.width = (height * oldWidth) / oldHeight;
    // The resize is computed like a drag of the bottom right handle, by the difference of the
    // sizes. Growing from 100 to 200 is an offset of 100.
    const offset = { x: wanted.width - oldWidth, y: wanted.height - oldHeight };
    // The box and the offset are in world units, so the limit is divided by the zoom: 800 pixels
    // at a zoom of 2 are 400.
    const step = scaleStep(start, 'bottomRight', offset, {
      isLocked: lockAspectRatio,
      isCentered: false,
      // The minimum only applies to drags, so that something to hold remains.
      minLength: Math.min(wanted.width, wanted.height) > 0 ? 0 : options.elementMinWidth,
      limit: { width: limitSize.width / view.zoom, height: limitSize.height / view.zoom },
    });
    // Without a step nothing changes and nothing is announced. The step's matrix is in world
    // coordinates, so it is converted first.
    if (step) this.transform(filterTransformDisplays(context), this.onScreen(step.matrix));
  }

  /** In millimetres. A coordinate that isn't given stays. */
  updateGroupPosition(x?: number, y?: number): void {
    if (!isNumber(x) && !isNumber(y)) return;
    const { view } = this.context;
    const corner = view.toWorld(calculateSelectedBox([...this.group], 0).topLeft);
    // A missing coordinate gives a distance of 0. With the corner at 10, an `x` of 30 moves the
    // selection by 20.
    this.translateSelected({ deltaX: (x ?? corner.x) - corner.x, deltaY: (y ?? corner.y) - corner.y });
  }

  /** Ends the transform and makes one record of all steps. */
  commit({ type = 'matrix' }: { type?: TransformKind } = {}): void {
    this.context.changes.run({ displays: this.group, attributes: 'matrix', transform: type }, () => {
      // The displays finish first, so that the box is then measured around their final state. Both
      // happen inside of `run`.
      for (const display of this.group as readonly Transformed[]) display.transformCommit?.(type);
      this.updateGroupBounds(0);
    });
  }

  private transform(displays: readonly Display[], matrix: Matrix): void {
    applyWorldMatrixToAll([...displays], matrix);
    // Displays adapt to their new matrix before the step is announced, so listeners find them up
    // to date.
    for (const display of displays as readonly Transformed[]) display.transformUpdate?.();
    this.context.changes.step('matrix');
  }

  /** Converts a matrix from world to screen coordinates. */
  private onScreen(matrix: Matrix): Matrix {
    const { zoom, x, y } = this.context.view;
    const toScreen = { ...scaling(zoom), tx: x, ty: y };
    // Read from right to left: to the world, apply the matrix, back to the screen. At a zoom of 2
    // with the view at 50, a world shift of 10 takes the screen position 70 to 10, then 20, then
    // 90, which is a shift of 20 pixels.
    return multiplyMatrices(multiplyMatrices(toScreen, matrix), invertMatrix(toScreen));
  }
}
