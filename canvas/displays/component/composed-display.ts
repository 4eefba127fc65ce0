/*
 * Lets a group of displays be handled as one by passing requests on to its leaves. `resultDisplay`
 * holds the direct parts, and `getFlattenDisplay` replaces nested composed displays by their own
 * leaves. Records, highlighting and redrawing use all leaves, while paths, points and bounds use
 * only the visible ones. Coordinates refer to the container from `getRelativeContainer`, with
 * `FRAME` as fallback.
 */
import { type Container, Rectangle } from 'pixi.js';
import type { FillRule } from '../../geometry/fill-rule';
import { PathData } from '../../geometry/path-data';
import { emptyBounds } from '../../geometry/rects';
import type { Bounds, Point } from '../../geometry/types';
import type { DisplayJSON } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';
import { DisplayEvent } from '../../vocab/events';
import { ContainerDisplay } from '../container-display';
import type { Display } from '../display';
import type { OutlinedDisplay } from '../display-paths';
import { matrixIn } from '../transforms';
import { type ComponentPart, isShownIn, leafRecord } from './component-leaves';
import { FRAME } from './frame';

type Leaf = ComponentPart & {
  highlightBound?(): void;
  reset?(): void;
  reDraw?(): void;
  getRealBounds?(bounds: Bounds): Bounds;
  getRealPoints?(container?: Container): Point[][];
};

/**
 * Several displays that act as one. Machines and files get its leaves, including the leaves of composed displays inside of
 * it.
 */
export class ComposedDisplay extends ContainerDisplay {
  resultDisplay: Display[] = [];
  /** False for a composed display inside of another one. */
  rootNode = true;
  /** The template's item from which the display was built. */
  tempId?: string;
  /**
   * Unset until the component enters a canvas. `KComponent` doesn't build its content before that.
   */
  getRelativeContainer?: () => Container;

  // The leaves.

  getRoot = (): ComposedDisplay => {
    // An arrow function, because leaves get it as their own `getRoot` and `this` must remain the
    // composed display. It climbs until it meets a root node or a parent that isn't composed.
    const { parent } = this;
    return !this.rootNode && parent instanceof ComposedDisplay ? parent.getRoot() : this;
  };

  getFlattenDisplay(): Leaf[] {
    return this.resultDisplay.flatMap((child: Leaf) => {
      if (child instanceof ComposedDisplay) return child.getFlattenDisplay();
      child.getRoot = this.getRoot;
      return [child];
    });
  }

  /** The leaves that are visible, together with all containers around them. */
  getOutputElements(): Leaf[] {
    // The check stops at this display, so its own `visible` doesn't count: a hidden component
    // still returns its leaves.
    return this.getFlattenDisplay().filter((leaf) => isShownIn(leaf, this));
  }

  getInteractiveChildren(): Display[] {
    return this.resultDisplay;
  }

  flattenToJSON(
    container: Container = this.getRelativeContainer?.() ?? FRAME,
    options: { releaseComponent?: boolean; texture?: boolean } = {},
  ): DisplayJSON[] {
    // Hidden leaves get a record too, with `visible` false.
    return this.getFlattenDisplay().map((leaf) => leafRecord(leaf, this, container, options));
  }

  /** The paths in the container around the component, or in its own coordinates. */
  componentToPaths(relative = true): { path: string; fillRule?: FillRule }[] {
    return this.leafPaths(relative).map(({ path, fillRule }) => ({ path: path.toString(), fillRule }));
  }

  componentToPath(relative = true): PathData {
    // Joining all commands into one path loses the fill rules of the leaves. `componentToPaths`
    // keeps them.
    return PathData.fromCommands(this.leafPaths(relative).flatMap(({ path }) => path.commands));
  }

  private leafPaths(relative: boolean): { path: PathData; fillRule?: FillRule }[] {
    const around = (this.parent && this.getRelativeContainer?.()) || FRAME;
    const container = relative ? around : this;
    return (this.getOutputElements() as (OutlinedDisplay & { fillRule?: FillRule })[]).map((leaf) => ({
      path: leaf.toPathData().transform(matrixIn(leaf, container)),
      fillRule: leaf.fillRule,
    }));
  }

  toPathData(): PathData {
    return this.componentToPath(false);
  }

  getRealPoints(relativeContainer?: Container): Point[][] {
    return this.getOutputElements().flatMap((leaf) => leaf.getRealPoints?.(relativeContainer) ?? []);
  }

  getRealBounds(bounds: Bounds = emptyBounds()): Bounds {
    // What the leaves return is ignored, so each has to extend the passed object in place. Without
    // visible leaves it comes back unchanged.
    for (const leaf of this.getOutputElements()) leaf.getRealBounds?.(bounds);
    return bounds;
  }

  // Handling as a single display.

  addHitArea(area?: Container['hitArea'], minSize = 1): void {
    const { x, y, width, height } = this.getLocalBounds();
    // Widens thin content evenly on both sides, so that a straight line can still be hit. Bounds
    // of 100 by 0 at y 20 give `growY` 0.5, and thus an area from y 19.5 with height 1. A given
    // `area` is used as it is.
    const growX = Math.max(0, minSize - width) / 2;
    const growY = Math.max(0, minSize - height) / 2;
    this.hitArea = area ?? new Rectangle(x - growX, y - growY, width + 2 * growX, height + 2 * growY);
  }

  override isVaild(): boolean {
    return !this.destroyed;
  }

  highlightBound(): void {
    for (const leaf of this.getFlattenDisplay()) leaf.highlightBound?.();
  }

  reset(): void {
    for (const leaf of this.getFlattenDisplay()) leaf.reset?.();
  }

  redrawStroke(): void {
    for (const leaf of this.getFlattenDisplay()) leaf.reDraw?.();
  }

  transformUpdate(): void {}

  transformCommit(): void {
    this.refineCurves();
    this.redrawStroke();
    // Comes last, so that listeners, such as a component around this one, find the strokes already
    // redrawn.
    this.emit(DisplayEvent.ATTRS_CHANGED, 'matrix');
  }
}

/** Whether the display is or contains a picture, which has no outline but its frame. */
export function hasPicture(display: Display): boolean {
  const leaves: readonly Display[] =
    display instanceof ComposedDisplay ? display.getFlattenDisplay() : [display];
  // Hidden pictures count as well, and a composed display without leaves gives false.
  return leaves.some(({ type }) => type === DisplayType.BITMAP);
}
