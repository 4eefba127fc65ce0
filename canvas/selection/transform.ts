import type { Container } from 'pixi.js';
import { applyDisplayJSON } from '../core/apply-display';
import type { CanvasContext } from '../core/canvas-context';
import type { DisplaySnapshot, TransformKind } from '../core/operation-record';
import type { Display } from '../displays/display';
import { matrixIn, setTransformFromMatrix } from '../displays/transforms';
import { IDENTITY, invertMatrix, multiplyMatrices } from '../geometry/matrix';
import type { Matrix, Rect } from '../geometry/types';

/** Functions that some displays need during and after a transform. */
type Transformed = Display & {
  /** For rectangles: false until the radius has been adapted to the scale of an imported element. */
  isFitRadius?: boolean;
  radius?: number;
  transformUpdate?(): void;
  transformCommit?(kind: string): void;
  /** The gradient editor that is open on the display. */
  scaleLine?: unknown;
};

/** The selected displays that aren't locked. For a group that is selected as a whole, the group's lock decides. */
export function filterTransformDisplays({ scene, selection }: CanvasContext): Display[] {
  const groups = new Set(selection.groupTags);
  return selection.displays.filter(({ enableTransform, groupTag }) =>
    groups.has(groupTag) ? (scene.groupMap[groupTag]?.enableTransform ?? true) : enableTransform,
  );
}

/** The matrix that stretches one box to another. */
const boxToBox = (from: Rect, to: Rect): Matrix => {
  const a = to.width / from.width;
  const d = to.height / from.height;
  return { a, b: 0, c: 0, d, tx: to.x - a * from.x, ty: to.y - d * from.y };
};

interface ParentFrame {
  toWorld: Matrix;
  fromWorld: Matrix;
}

interface Placed {
  display: Transformed;
  parent: ParentFrame;
  start: Matrix;
  startX: number;
  startY: number;
  startBox: Rect;
  /** The radius of round corners at the start. It is set again at each step, as a step with too little room reduces it. */
  radius: number | undefined;
}

function startOf(display: Display): Omit<Placed, 'display' | 'parent'> {
  display.updateLocalTransform();
  const { a, b, c, d, tx, ty } = display.localTransform;
  const { x, y, width, height } = display.getLocalBounds();
  const { isFitRadius, radius }: Transformed = display;
  return {
    start: { a, b, c, d, tx, ty },
    startX: display.x,
    startY: display.y,
    startBox: { x, y, width, height },
    radius: isFitRadius ? radius : undefined,
  };
}

/** Converts a matrix of the world to the parent's coordinates. */
const stepIn = ({ fromWorld, toWorld }: ParentFrame, matrix: Matrix): Matrix =>
  multiplyMatrices(fromWorld, multiplyMatrices(matrix, toWorld));

/** Transforms displays during a drag. Each step starts from their original places, so rounding errors don't add up. */
export class DragTransform {
  private readonly placed: Placed[];
  /** The matrix of the last step. */
  private matrix: Matrix = IDENTITY;
  private before: ReadonlyMap<string, DisplaySnapshot> | undefined;

  constructor(
    private readonly context: CanvasContext,
    displays: readonly Display[],
    private readonly kind: TransformKind,
  ) {
    const parents = new Map<Container | null, ParentFrame>();
    this.placed = displays.map((display) => {
      let parent = parents.get(display.parent);
      if (!parent) {
        const toWorld = matrixIn(display.parent!, context.view);
        parent = { toWorld, fromWorld: invertMatrix(toWorld) };
        parents.set(display.parent, parent);
      }
      return { display, parent, ...startOf(display) };
    });
    // Shrinking a shape may destroy something that growing doesn't restore, such as its round corners.
    if (kind !== 'translate')
      this.before = context.history.snapshot(displays, { texture: false }).curAttributes;
  }

  apply(matrix: Matrix): void {
    this.matrix = matrix;
    this.show(this.placed, matrix);
  }

  private show(all: readonly Placed[], matrix: Matrix): void {
    const steps = new Map<ParentFrame, Matrix>();
    for (const placed of all) {
      const { display, parent } = placed;
      if (display.destroyed) continue;
      let step = steps.get(parent);
      if (!step) {
        step = stepIn(parent, matrix);
        steps.set(parent, step);
      }
      if (this.kind === 'translate') {
        display.position.set(placed.startX + step.tx, placed.startY + step.ty);
      } else {
        this.transform(placed, step);
      }
    }
  }

  private transform({ display, start, startBox, radius }: Placed, step: Matrix): void {
    const moved = multiplyMatrices(step, start);
    const { x, y, width, height } = display.getLocalBounds();
    const isSameBox = width === startBox.width && height === startBox.height;
    // A rectangle converts its scale to a size at each step, so its coordinates differ from those at the start.
    const resized = isSameBox ? IDENTITY : boxToBox({ x, y, width, height }, startBox);
    setTransformFromMatrix(display, multiplyMatrices(moved, resized));
    if (radius !== undefined) display.radius = radius;
    if (this.kind !== 'rotate' || display.scaleLine) display.transformUpdate?.();
  }

  commit(): void {
    for (const { display } of this.placed) if (!display.destroyed) display.transformCommit?.(this.kind);
  }

  /** Returns all displays to their original place and state. */
  reset(): void {
    this.apply(IDENTITY);
    for (const { display } of this.placed) {
      const record = this.before?.get(display.id);
      if (record && !display.destroyed) applyDisplayJSON(display, record, this.context.view);
    }
  }

  /**
   * Called when a font or picture has loaded during the drag, which changes the display's box. Computes where the display
   * would lie without the drag, and runs the work with the display there. The drag then continues from that place.
   */
  atRest<T>(display: Display, work: () => T): T {
    const placed = this.placed.find((one) => one.display === display);
    if (!placed) return work();
    const { kind, matrix } = this;
    const step = stepIn(placed.parent, matrix);
    const now = startOf(display);
    Object.assign(placed, now, {
      start: multiplyMatrices(invertMatrix(step), now.start),
      startX: now.startX - step.tx,
      startY: now.startY - step.ty,
    });
    this.show([placed], IDENTITY);
    if (kind !== 'translate') {
      const { curAttributes } = this.context.history.snapshot([display], { texture: false });
      this.before = new Map([...this.before!, ...curAttributes]);
    }
    try {
      return work();
    } finally {
      this.show([placed], matrix);
    }
  }

  get isEmpty(): boolean {
    return this.placed.length === 0;
  }

  get displays(): Display[] {
    return this.placed.map(({ display }) => display).filter(({ destroyed }) => !destroyed);
  }
}
