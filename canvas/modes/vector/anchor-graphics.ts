/*
 * Turns the contours, anchors and handles of a vector state into pixi meshes. A draw cuts the
 * contours into parts and compares each with what it held at the last draw, so lines are rebuilt
 * only for changed anchors, and marks also for a changed selection or zoom. Anchors are compared
 * by identity, so an edit has to replace an anchor object, as one changed in place would keep its
 * old picture. Handles and previews aren't compared and are set anew on each call.
 */
import { Container } from 'pixi.js';
import { linesAlong } from '../../displays/graphic-view';
import { PaintedMesh } from '../../displays/painted-mesh';
import { type AnchorData, type AnchorLists, anchorBefore } from '../../geometry/anchors';
import type { Point } from '../../geometry/types';
import type { Contour } from '../../path/outline';
import { VectorToolName } from '../../vocab/tools';
import { MarkMesh } from './mark-mesh';
import { Mark } from './mark-texture';
import { segmentLine } from './segment-lines';
import { shownHandles, type VectorState } from './vector-state';

const HANDLE_LINE_COLOR = 0xb0b2b5;
const HOVER_COLOR = 0x04fffd;

/** This many anchors are drawn as one part. A drag then rebuilds only the parts with moved anchors. */
const CHUNK = 64;

/** A part of a contour, with the anchor before it. */
interface Chunk {
  anchors: readonly AnchorData[];
  /**
   * The part's first line starts here. It belongs to the comparison too: if the anchor at index 63
   * moves, the second part is rebuilt along with the first.
   */
  before: AnchorData | undefined;
  selected: ReadonlySet<string>;
  zoom: number;
  lines: PaintedMesh;
  marks: MarkMesh;
}

/** Shows what a press would do. */
export interface Preview {
  lines?: readonly Contour[];
  point?: Point;
}

/**
 * One shared set, so that draws without selected anchors can be compared by identity.
 */
const NOBODY: ReadonlySet<string> = new Set();

/** Draws the contours with their anchors and handles in the world. Points keep their size on the screen. */
export class AnchorGraphics extends Container {
  /**
   * The order of these fields is the drawing order: handle lines lie at the bottom, and anchors
   * cover the handles.
   */
  private readonly handleLines = this.addChild(new PaintedMesh('line-list'));
  private readonly lineLayer = this.addChild(new Container());
  private readonly previewLine = this.addChild(new PaintedMesh('line-list'));
  private readonly handles = this.addChild(new MarkMesh());
  private readonly anchorLayer = this.addChild(new Container());
  private readonly previewPoint = this.addChild(new MarkMesh());
  private readonly chunks: Chunk[] = [];
  /**
   * The set is kept for as long as the state has the same array of ids. A new set on each draw
   * would force every part to compare its anchors one by one.
   */
  private selection: { ids: readonly string[]; set: ReadonlySet<string> } = { ids: [], set: NOBODY };

  constructor(private readonly lineColor: string | number) {
    super({ label: VectorToolName.PLUGIN, eventMode: 'none', isRenderGroup: true });
    this.handleLines.setColor(HANDLE_LINE_COLOR);
    this.previewLine.setColor(HOVER_COLOR);
  }

  draw(state: VectorState, zoom: number): void {
    const { ids, slot } = state.selection;
    if (ids !== this.selection.ids) this.selection = { ids, set: new Set(ids) };
    // If a handle is selected, its anchor isn't drawn as selected.
    this.drawContours(state.lists, slot === undefined ? this.selection.set : NOBODY, zoom);
    this.drawHandles(state, zoom);
  }

  private drawContours(lists: AnchorLists, selected: ReadonlySet<string>, zoom: number): void {
    // Counts the parts through all contours. If a contour grows from 64 to 65 anchors, the parts
    // of later contours move up by one and are rebuilt once.
    let at = 0;
    for (const list of lists) {
      for (let start = 0; start < list.anchors.length; start += CHUNK) {
        const chunk = this.chunkAt(at++);
        const before = anchorBefore(list, start);
        const count = Math.min(CHUNK, list.anchors.length - start);
        const isSamePath =
          chunk.before === before &&
          chunk.anchors.length === count &&
          chunk.anchors.every((anchor, index) => anchor === list.anchors[start + index]);
        if (!isSamePath) {
          chunk.before = before;
          chunk.anchors = list.anchors.slice(start, start + count);
          drawLines(chunk);
        }
        // With another set, only the part's own anchors matter. Selecting one of 200 anchors
        // redraws the marks of one part and leaves the other three alone.
        const isSameSelection =
          chunk.selected === selected ||
          chunk.anchors.every(({ id }) => chunk.selected.has(id) === selected.has(id));
        const isSame = isSamePath && isSameSelection && chunk.zoom === zoom;
        // Stored even if nothing is redrawn, so that the next draw finds the same set.
        Object.assign(chunk, { selected, zoom });
        if (!isSame) drawAnchors(chunk);
      }
    }
    // Parts left over from a longer drawing: if five exist and three were used, the last two are
    // destroyed.
    for (const { lines, marks } of this.chunks.splice(at)) {
      lines.destroy();
      marks.destroy();
    }
  }

  private chunkAt(index: number): Chunk {
    const made = this.chunks[index];
    if (made) return made;
    const lines = this.lineLayer.addChild(new PaintedMesh('line-list'));
    const marks = this.anchorLayer.addChild(new MarkMesh());
    lines.setColor(this.lineColor);
    // A part to be drawn has at least one anchor, so the empty list never matches and a new part
    // is drawn at once.
    const chunk: Chunk = { anchors: [], before: undefined, selected: NOBODY, zoom: 0, lines, marks };
    this.chunks.push(chunk);
    return chunk;
  }

  private drawHandles(state: VectorState, zoom: number): void {
    const shown = shownHandles(state);
    const { ids, slot: selectedSlot } = state.selection;
    const contours = shown.map(({ anchor, position }) => [anchor.x, anchor.y, position.x, position.y]);
    this.handleLines.setShape(linesAlong(contours));
    const marks = shown.map(({ id, slot, position }) => {
      // Both handles of an anchor share its id, so the slot has to match as well.
      const isSelected = slot === selectedSlot && id === ids[0];
      return { position, mark: isSelected ? Mark.SELECTED_HANDLE : Mark.HANDLE };
    });
    this.handles.setMarks(marks, zoom);
  }

  /**
   * Whatever is left out is cleared, so an empty preview removes the last one.
   */
  preview({ lines = [], point }: Preview, zoom: number): void {
    this.previewLine.setShape(linesAlong(lines));
    this.previewPoint.setMarks(point ? [{ position: point, mark: Mark.ANCHOR }] : [], zoom);
  }

  override destroy(): void {
    if (this.destroyed) return;
    // The lines and marks have geometries of their own, which are destroyed with them.
    for (const { lines, marks } of this.chunks.splice(0)) {
      lines.destroy();
      marks.destroy();
    }
    for (const mesh of [this.handleLines, this.previewLine, this.handles, this.previewPoint]) mesh.destroy();
    super.destroy({ children: true });
  }
}

/**
 * Without an anchor before it, a part has one line fewer than anchors. An open contour with 70
 * anchors gives 63 lines in the first part and 6 in the second.
 */
function drawLines({ anchors, before, lines }: Chunk): void {
  let from = before;
  const contours: Contour[] = [];
  for (const anchor of anchors) {
    if (from) contours.push(segmentLine(from, anchor).points);
    from = anchor;
  }
  lines.setShape(linesAlong(contours));
}

function drawAnchors({ anchors, selected, zoom, marks }: Chunk): void {
  const placed = anchors.map(({ id, position }) => ({
    position,
    mark: selected.has(id) ? Mark.SELECTED_ANCHOR : Mark.ANCHOR,
  }));
  marks.setMarks(placed, zoom);
}
