import type { Container } from 'pixi.js';
import { applyDisplayJSON } from '../core/apply-display';
import type { CanvasContext } from '../core/canvas-context';
import type { DisplaySnapshot, TransformKind } from '../core/operation-record';
import type { Display } from '../displays/display';
import { matrixIn, setTransformFromMatrix } from '../displays/transforms';
import { IDENTITY, invertMatrix, multiplyMatrices } from '../geometry/matrix';
import type { Matrix, Rect } from '../geometry/types';

/** What some displays do while they are transformed, and when it is over. */
type Transformed = Display & {
  /** Of a rectangle; false while its radius still has to follow the scale. */
  isFitRadius?: boolean;
  radius?: number;
  transformUpdate?(): void;
  transformCommit?(kind: string): void;
  /** The gradient editor that lies over the display. */
  scaleLine?: unknown;
};

/** Of the selection, what is not locked; a group that is selected whole goes by its own lock. */
export function filterTransformDisplays({ scene, selection }: CanvasContext): Display[] {
  const groups = new Set(selection.groupTags);
  return selection.displays.filter(({ enableTransform, groupTag }) =>
    groups.has(groupTag) ? (scene.groupMap[groupTag]?.enableTransform ?? true) : enableTransform,
  );
}

/** Stretches one box to another. */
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
  /** Of round corners: a step may leave too little room for it, and the next one more again. */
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

/** A step of the world, as the parent sees it. */
const stepIn = ({ fromWorld, toWorld }: ParentFrame, matrix: Matrix): Matrix =>
  multiplyMatrices(fromWorld, multiplyMatrices(matrix, toWorld));

/**
 * Displays on their way. Each step is a matrix of the world and starts from where they were, so that no step adds noise to
 * their place.
 */
export class DragTransform {
  private readonly placed: Placed[];
  /** Of the step that was shown last. */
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
    // Shrinking may cost a shape what growing doesn't bring back, such as its round corners.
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
    // A rectangle takes its scale into its size at each step: its coordinates are no longer those of the start.
    const resized = isSameBox ? IDENTITY : boxToBox({ x, y, width, height }, startBox);
    setTransformFromMatrix(display, multiplyMatrices(moved, resized));
    if (radius !== undefined) display.radius = radius;
    if (this.kind !== 'rotate' || display.scaleLine) display.transformUpdate?.();
  }

  commit(): void {
    for (const { display } of this.placed) if (!display.destroyed) display.transformCommit?.(this.kind);
  }

  /** Everything is where and as it was. */
  reset(): void {
    this.apply(IDENTITY);
    for (const { display } of this.placed) {
      const record = this.before?.get(display.id);
      if (record && !display.destroyed) applyDisplayJSON(display, record, this.context.view);
    }
  }

  /**
   * The display has got its font or its picture only now, and with it another box: the drag goes on from where that would lie
   * without it. The work reads the display there.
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
