import type { CanvasContext } from '../../core/canvas-context';
import type { PointerInput } from '../../core/pointer-input';
import { mergeOverlapping, removeAnchors, removeHandle, replaceAnchors } from '../../geometry/anchor-edits';
import { anchorAfter, anchorBefore, findAnchor, type HandleSlot } from '../../geometry/anchors';
import { pointDistance } from '../../geometry/points';
import type { Point } from '../../geometry/types';
import type { AlignType, PenTrackingEvent, VectorEditAction, VectorTrackingEvent } from '../../vocab/tools';
import { alignPoints } from './align-points';
import { AnchorGraphics, type Preview } from './anchor-graphics';
import { AnchorPointGraphic } from './anchor-point-graphic';
import { type SegmentHit, segmentAt } from './segment-lines';
import { leadTo, type VectorSession } from './vector-records';
import {
  existing,
  moveSelected,
  NOTHING_SELECTED,
  type NodeSelection,
  placeSelected,
  selectedPositions,
  selectionTags,
  shownHandles,
  type VectorState,
} from './vector-state';

/** In screen pixels around the pointer. The distance is larger for a finger, which covers its target. */
const POINT_REACH = { mouse: 10, pen: 14, touch: 22 } as const;
const SEGMENT_REACH = { mouse: 10, pen: 12, touch: 16 } as const;
/** In screen pixels. An anchor that is dropped this near to another one is joined with it. */
const MERGE_REACH = 5;

export type Hit = { id: string; slot?: HandleSlot } | SegmentHit;
export const isSegment = (hit: Hit): hit is SegmentHit => 'later' in hit;

/** The common part of the pen and the node editor: their state, its drawing and its records. */
export class VectorNodeEditor {
  readonly graphics: AnchorGraphics;
  isCutting = false;
  private shown: VectorState;
  /** The state of the last record, to which undoing the next one leads. */
  private recorded: VectorState;
  private points: AnchorPointGraphic[] = [];

  constructor(
    private readonly context: CanvasContext,
    readonly session: VectorSession,
    state: VectorState,
    lineColor: string,
  ) {
    this.shown = state;
    this.recorded = state;
    this.graphics = new AnchorGraphics(lineColor);
  }

  get state(): VectorState {
    return this.shown;
  }

  draw(): void {
    if (!this.graphics.destroyed) this.graphics.draw(this.shown, this.context.view.zoom);
  }

  preview(preview: Preview = {}): void {
    if (!this.graphics.destroyed) this.graphics.preview(preview, this.context.view.zoom);
  }

  /** Shows an unfinished step, or a cancelled one. */
  show(change: Partial<VectorState>): void {
    const { lists, mode } = this.recorded;
    this.shown = { ...this.shown, ...change };
    // If only the selection has changed, it is noted, so that undoing the next change restores it.
    if (this.shown.lists === lists && this.shown.mode === mode) this.recorded = this.shown;
    this.draw();
  }

  select(selection: NodeSelection): void {
    this.show({ selection });
    this.reportSelection();
  }

  /** Returns to a state after undo, redo or a cancelled press. */
  restore(state: VectorState): void {
    this.show(state);
    this.reportSelection();
  }

  /** The same for a state that is already in the history. */
  settle(state: VectorState): void {
    this.recorded = state;
    this.preview();
    this.restore(state);
  }

  record(action: VectorEditAction, more: Record<string, unknown> = {}): void {
    const { context, recorded, session, shown } = this;
    this.recorded = shown;
    const record = {
      action,
      activeNodeTags: selectionTags(shown.selection),
      ...more,
      onUndo: leadTo(context, session, recorded),
      onRedo: leadTo(context, session, shown),
    };
    context.changes.run({ displays: [], record }, () => {});
    this.reportSelection();
  }

  track(eventName: VectorTrackingEvent | PenTrackingEvent, data: Record<string, unknown> = {}): void {
    this.context.events.emit('MESSAGE_TO_MAIN', {
      eventName: 'EVENT_TRACKING',
      data: { eventName, ...data },
    });
  }

  /** Makes the selected points the canvas's selection, so that hosts can read their place and type. */
  private reportSelection(): void {
    const { context, graphics, points, shown } = this;
    if (graphics.destroyed) return;
    const { ids, slot } = shown.selection;
    const positions = selectedPositions(shown);
    const types = new Map(
      shown.lists.flatMap(({ anchors }) => anchors.map(({ id, cpType }) => [id, cpType])),
    );
    const tags = selectionTags(shown.selection);
    this.points = positions.map((position, index) => {
      const anchorId = ids[index]!;
      const cpType = types.get(anchorId)!;
      return new AnchorPointGraphic({
        tag: tags[index]!,
        anchorId,
        isHandle: slot !== undefined,
        position,
        cpType,
      });
    });
    if (this.points.length > 0) graphics.addChild(...this.points);
    context.selection.show(this.points, []);
    for (const point of points) point.destroy();
  }

  /** What lies at the point. Anchors and handles are preferred to segments. */
  hit({ world, pointerType }: Pick<PointerInput, 'world' | 'pointerType'>): Hit | undefined {
    const { zoom } = this.context.view;
    const point = this.isCutting ? undefined : this.pointAt(world, POINT_REACH[pointerType] / zoom);
    return point ?? segmentAt(this.shown.lists, world, SEGMENT_REACH[pointerType] / zoom);
  }

  private pointAt(world: Point, reach: number): { id: string; slot?: HandleSlot } | undefined {
    let best: { id: string; slot?: HandleSlot } | undefined;
    let nearest = reach;
    for (const { anchors } of this.shown.lists) {
      for (const { id, position } of anchors) {
        const distance = pointDistance(position, world);
        if (distance > nearest) continue;
        nearest = distance;
        best = { id };
      }
    }
    for (const { id, slot, position } of shownHandles(this.shown)) {
      const distance = pointDistance(position, world);
      if (distance >= nearest) continue;
      nearest = distance;
      best = { id, slot };
    }
    return best;
  }

  /** Joins the selected anchors with others at the same place. */
  mergeOverlappingPoint(): string[] {
    const { lists, selection } = this.shown;
    if (selection.slot !== undefined) return [];
    const reach = MERGE_REACH / this.context.view.zoom;
    const { lists: joined, merged } = mergeOverlapping(lists, selection.ids, reach);
    if (merged.length > 0) this.show({ lists: joined, selection: existing(selection, joined) });
    return merged;
  }

  removeSelectedGraphics(): void {
    const { lists, selection } = this.shown;
    const [first] = selection.ids;
    const place = first === undefined ? undefined : findAnchor(lists, first);
    if (!place) return;
    const { slot } = selection;
    if (slot !== undefined) {
      const anchor = removeHandle(place.list.anchors[place.index]!, slot);
      this.show({ lists: replaceAnchors(lists, [anchor]), selection: { ids: [anchor.id] } });
    } else {
      const left = removeAnchors(lists, selection.ids);
      const neighbours = [anchorBefore(place.list, place.index), anchorAfter(place.list, place.index)];
      const ids = neighbours.flatMap((neighbour) => neighbour?.id ?? []);
      const { ids: kept } = existing({ ids }, left);
      this.show({ lists: left, selection: kept.length > 0 ? { ids: [kept[0]!] } : NOTHING_SELECTED });
    }
    this.record('DELETE', { activeNodeTags: selectionTags(selection) });
  }

  /** Moves the selection by a small step, after an arrow key. Doesn't join anchors, as more steps may follow. */
  nudge(offset: Point): void {
    if (this.shown.selection.ids.length === 0) return;
    this.show({ lists: moveSelected(this.shown, offset) });
    this.record('UPDATE');
  }

  /**
   * Moves each selected point to the place that the function returns. `needRecord` is false while more changes of the same
   * kind follow.
   */
  place(position: (point: Point, index: number) => Point, needRecord = true): void {
    const { lists, selection } = this.shown;
    if (selection.ids.length === 0) return;
    this.show({ lists: placeSelected({ lists, selection }, position) });
    if (needRecord) this.record('UPDATE', { mergedNodes: this.mergeOverlappingPoint() });
  }

  align(type: AlignType): void {
    const targets = alignPoints(this.context.view, selectedPositions(this.shown), type);
    if (targets.some(({ hasMoved }) => hasMoved)) this.place((_point, index) => targets[index]!.position);
  }

  destroy(): void {
    for (const point of this.points.splice(0)) if (!point.destroyed) point.destroy();
    this.graphics.destroy();
  }
}
