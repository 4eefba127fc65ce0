/*
 * Keeps the cut lines of a roll as positions in mm and draws them at the current zoom. A request
 * through drawPageMargin sets size and lines and may add one line or a whole batch; after that the
 * pointer object asks lineAt for a line and moves it through dragLine and dropLine. Lines are
 * known by index, so whatever renumbers them also ends a running drag and shifts the disabled
 * indices. Finished changes go to onSettled together with the lines from before, while the events
 * only tell listeners what happened.
 */
import type { CanvasView } from '@/canvas/core/canvas-context';
import type { CanvasPlugin, PluginDisplayFactory } from '@/canvas/core/canvas-plugin';
import type { ChannelEvents } from '@/canvas/core/channels';
import type { Point } from '@/canvas/geometry/types';
import { EventEmitter } from '@/common/events';
import { CutLineEvent } from '../model/cut-line-events';
import { drawCutLines } from './cut-line-drawing';
import { CUT_LINE_OVERHANG, CUT_LINE_REACH, ICON_SIZE, LEAST_REACH } from './cut-line-look';
import { CutLinePointer, type PointedLines } from './cut-line-pointer';
import {
  batchOfCuts,
  type CutLineEntry,
  type CutLineLimit,
  findLimit,
  findSingleCut,
  lastCutOf,
  type SingleCutResult,
  type SingleCutSpace,
  withinEdges,
} from './cut-lines';
import { type PluginDisplay, scaleOf } from './view-drawing';

interface CutLineEvents extends ChannelEvents {
  'line-add': [lines: CutLineEntry[], isDefault?: boolean];
  'line-remove': [lines: CutLineEntry[]];
  'line-position-change': [lines: CutLineEntry[]];
  'limit-move': [limit: CutLineLimit & { index: number }];
  'add-single-cut-result': [result: SingleCutResult];
  'batch-cut-result': [result: { success: true; count: number }];
}

export interface RollRequest {
  width: number;
  height: number;
  /** In mm. Without any, there is one line at the lower end. */
  lines?: readonly number[];
  /**
   * Ignored if batchCutInterval is above 0.
   */
  addSingleCut?: boolean;
  /** In mm. Replaces all lines. */
  batchCutInterval?: number;
}

/** The canvas also hears the events of the lines, which it ignores. */
type PluginHooksOnly = Omit<CanvasPlugin, 'on' | 'off' | 'emit'>;

/** Shows where the roll is cut, and lets the user drag and delete these lines. The last one is fixed. */
export class RollMaterialCanvasPlugin
  extends EventEmitter<CutLineEvents>
  implements PluginHooksOnly, PointedLines
{
  readonly type = 'device-canvas-plugin';
  /**
   * Each change puts a new array here instead of altering the old one. Methods rely on this when
   * they keep the old array as "before" for onSettled.
   */
  linePositions: number[] = [];
  readonly disabledLineIndices = new Set<number>();
  private size = { width: 0, height: 0 };
  private viewport?: CanvasView;
  private createDisplay?: PluginDisplayFactory;
  private container?: PluginDisplay;
  private readonly pointer = new CutLinePointer(this);

  constructor(
    readonly name: string,
    /** Gets the lines after each change by the user, and the lines from before that change. */
    private readonly onSettled: (lines: number[], before: number[]) => void = () => undefined,
  ) {
    super();
  }

  init(viewport: CanvasView): void {
    this.viewport = viewport;
  }

  initStageDisplay(create: PluginDisplayFactory): PluginDisplay | undefined {
    // Kept because draw() creates the parts of the lines anew from it. Until there is a container,
    // draw() does nothing, but requests are still taken in.
    this.createDisplay = create;
    const container = create('CONTAINER');
    if (!container) return undefined;
    this.container = container;
    container.label = 'RollMaterialContainer';
    this.pointer.listenTo(container);
    return container;
  }

  /** The height of the work area; undefined before the first drawing. */
  get height(): number | undefined {
    // A height of 0 means that nothing has been drawn yet, so there is no earlier length to fit
    // lines from.
    return this.size.height || undefined;
  }

  isShowing({ width, height, lines }: Required<Pick<RollRequest, 'width' | 'height' | 'lines'>>): boolean {
    const { size, linePositions } = this;
    const isSame =
      linePositions.length === lines.length && lines.every((line, at) => line === linePositions[at]);
    // While a line is being dragged, its new place isn't in the project yet.
    return size.width === width && size.height === height && (isSame || this.pointer.isDragging);
  }

  drawPageMargin({ width, height, lines, addSingleCut, batchCutInterval = 0 }: RollRequest): void {
    this.pointer.end();
    // Has to be set before the lines, as both the default line and a batch are computed from the
    // height.
    this.size = { width, height };
    if (lines) this.linePositions = [...lines];
    this.disabledLineIndices.clear();
    if (batchCutInterval > 0) this.replaceByBatch(batchCutInterval);
    else this.fixLastLine();
    // Comes after fixLastLine, so that the mark of the end line moves along: with [416] and index
    // 0 disabled, a new line at 20 takes index 0 and the mark goes to 1.
    if (addSingleCut && !(batchCutInterval > 0)) {
      this.emit(CutLineEvent.ADD_SINGLE_CUT_RESULT, this.addSingleCutLine());
    }
    this.draw();
  }

  private fixLastLine(): void {
    if (!this.linePositions.length) {
      this.linePositions = [lastCutOf(this.size.height)];
      // Delayed so that the caller can finish drawing and attach listeners first. The lines are
      // read when the event is sent, not when it is queued.
      queueMicrotask(() => this.emit(CutLineEvent.LINE_ADD, this.getDashLines(), true));
    }
    this.disabledLineIndices.add(this.linePositions.length - 1);
  }

  private replaceByBatch(interval: number): void {
    const before = this.linePositions;
    const count = this.batchGenerateCutLines(interval);
    queueMicrotask(() => {
      this.emit(CutLineEvent.LINE_ADD, this.getDashLines());
      this.emit(CutLineEvent.BATCH_CUT_RESULT, { success: true, count });
    });
    // Runs before the queued events, so listeners hear of the batch when it has already been
    // handed over.
    this.onSettled(this.linePositions, before);
  }

  /** The lines get new numbers, so a drag of one of them has to end. */
  private replaceLines(change: (lines: readonly number[]) => readonly number[]): void {
    this.pointer.end();
    this.linePositions = [...change(this.linePositions)];
    this.draw();
  }

  /**
   * Neither sends an event nor calls onSettled, and leaves the disabled indices as they are; the
   * caller has to see to these.
   */
  setLines({ positions }: { positions: readonly number[] }): void {
    this.replaceLines(() => positions);
  }

  clearLines(): void {
    this.disabledLineIndices.clear();
    this.replaceLines(() => []);
  }

  addLine({ position, index = this.linePositions.length }: { position: number; index?: number }): void {
    // Shifted before the insertion, because replaceLines draws at once and needs marks that fit
    // the new numbers. The list isn't sorted here, so the caller picks an index that keeps the
    // order.
    this.shiftDisabled(index, 1);
    this.replaceLines((lines) => [...lines.slice(0, index), position, ...lines.slice(index)]);
  }

  /** Replaces all other lines. Answers how many there are now. */
  batchGenerateCutLines(interval: number): number {
    this.disabledLineIndices.clear();
    this.replaceLines(() => batchOfCuts(interval, this.size.height));
    return this.linePositions.length;
  }

  /** A disabled line can be neither dragged nor deleted by the user. */
  setLineDisabled({ index }: { index: number }): void {
    if (this.linePositions[index] === undefined) return;
    // A drag under way would otherwise go on moving a line that is now fixed.
    if (this.pointer.marked === index) this.pointer.end();
    this.disabledLineIndices.add(index);
    this.draw();
  }

  setLineEnabled({ index }: { index: number }): void {
    if (this.disabledLineIndices.delete(index)) this.draw();
  }

  addSingleCutLine(space: Partial<SingleCutSpace> = {}): SingleCutResult {
    this.pointer.end();
    const before = this.linePositions;
    const { position, result } = findSingleCut(before, this.size.height, space);
    // Without a free place nothing is changed, drawn or stored; the caller only gets the result.
    if (position === undefined) return result;
    // Keeps the lines in ascending order: 40 goes before 416 in [20, 416], at index 1. If no line
    // is greater, it goes to the end.
    const next = before.findIndex((line) => line > position);
    this.addLine({ position, index: next < 0 ? before.length : next });
    this.emit(CutLineEvent.LINE_ADD, this.getDashLines());
    this.onSettled(this.linePositions, before);
    return result;
  }

  removeLine({ index }: { index: number }): void {
    this.pointer.end();
    const before = this.linePositions;
    if (before[index] === undefined) return;
    this.disabledLineIndices.delete(index);
    this.shiftDisabled(index, -1);
    this.replaceLines((lines) => lines.filter((_, at) => at !== index));
    this.emit(CutLineEvent.LINE_REMOVE, this.getDashLines());
    this.onSettled(this.linePositions, before);
  }

  private shiftDisabled(from: number, by: number): void {
    // Copied in full before the set is cleared, as the same set is filled again. The index `from`
    // itself is shifted too.
    const shifted = [...this.disabledLineIndices].map((index) => (index >= from ? index + by : index));
    this.disabledLineIndices.clear();
    for (const index of shifted) this.disabledLineIndices.add(index);
  }

  getDashLines(): CutLineEntry[] {
    return this.linePositions.map((position, index) => ({ index, position }));
  }

  // For the pointer.

  get scale(): number {
    return scaleOf(this.viewport);
  }

  /** The nearest line that can be moved. */
  lineAt({ x, y }: Point): number | undefined {
    const { scale } = this;
    // x and y are pixels from the container's origin. To the right, the reach includes the
    // overhang of the line, which grows with the zoom, and the icon, which doesn't.
    if (x < 0 || x > (this.size.width + CUT_LINE_OVERHANG) * scale + ICON_SIZE) return undefined;
    // Zoomed far out, the reach in mm would shrink to almost nothing, so it never falls below a
    // fixed number of pixels.
    const reach = Math.max(CUT_LINE_REACH * scale, LEAST_REACH);
    const near = this.getDashLines()
      .filter(({ index }) => !this.disabledLineIndices.has(index))
      .map(({ index, position }) => ({ index, distance: Math.abs(position * scale - y) }))
      .filter(({ distance }) => distance <= reach)
      .sort((a, b) => a.distance - b.distance);
    return near[0]?.index;
  }

  dragLine(index: number, position: number): void {
    this.moveLine(index, withinEdges(position, this.size.height));
  }

  moveLine(index: number, position: number): void {
    // Called for each step of a drag, so nothing is stored here; onSettled waits for the drop.
    this.linePositions = this.linesWith(index, position);
    this.draw();
    this.emit(CutLineEvent.LINE_POSITION_CHANGE, this.getDashLines());
  }

  dropLine(index: number, from: number): void {
    // Checked only at the drop, so a line may pass over others on its way. With a line at 200,
    // dropping one at 195 that came from 150 puts it back at 150 and reports 200 as the limit.
    // onSettled isn't called then, so no undo step arises.
    const limit = findLimit(this.linePositions, index, this.size.height);
    if (limit) {
      this.moveLine(index, from);
      this.emit(CutLineEvent.LIMIT_MOVE, { index, ...limit });
      return;
    }
    this.draw();
    // The drag has already changed linePositions, so the earlier state is rebuilt from the
    // starting place: [150, 200, 416] with index 0 and from 100 gives [100, 200, 416].
    this.onSettled(this.linePositions, this.linesWith(index, from));
  }

  private linesWith(index: number, position: number): number[] {
    return this.linePositions.map((line, at) => (at === index ? position : line));
  }

  // The view.

  draw(): void {
    const { container, createDisplay, linePositions: lines, disabledLineIndices: fixed, scale } = this;
    if (!container || !createDisplay) return;
    this.follow();
    const { marked } = this.pointer;
    drawCutLines(container, createDisplay, { lines, fixed, marked, width: this.size.width, scale });
  }

  private follow(): void {
    // Puts the container's origin where the canvas has its zero point, so that a line at p mm lies
    // p * scale pixels below it.
    const { x, y } = this.viewport?.toScreen({ x: 0, y: 0 }) ?? { x: 0, y: 0 };
    this.container?.position.set(x, y);
  }

  /** The user has pressed beside all lines. */
  onViewportPointerDown(): void {
    this.pointer.leaveLine();
  }
  onViewportMove(): void {
    this.pointer.leaveLine();
    // Panning changes only the origin, so moving the container is enough. Zooming changes the
    // distances between the lines and needs a new drawing.
    this.follow();
  }
  onViewportScale(): void {
    this.pointer.hideButton();
    this.draw();
  }
  resize(): void {
    this.draw();
  }

  destroy(): void {
    this.pointer.destroy();
    this.container?.destroy({ children: true });
    // With the container gone, a late call of draw() returns at once instead of touching destroyed
    // parts.
    this.container = undefined;
  }
}
