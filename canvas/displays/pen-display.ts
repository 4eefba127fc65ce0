/*
 * Holds a path that the user draws with the pointer, and shows it through a child for the line and
 * markers on top. The pen owns the points, handles and closedness. The line builds its path from
 * them at each draw and the markers change them in place, so drawLine() has to follow such a
 * change. Drawing runs from start() and update() to done(), which drops the pointer segment and
 * the markers; enterEditMode() brings the markers back, now draggable. The look is parsed by the
 * line and then copied to the pen.
 */
import type { Container } from 'pixi.js';
import { copyData } from '@/common/plain-data';
import type { PathCommand } from '../geometry/path-command';
import { PathData } from '../geometry/path-data';
import { writePath } from '../geometry/path-text';
import type { Bounds, Matrix, Point, Rect } from '../geometry/types';
import { isClosingPoint, type PenPath, penCommands } from '../path/pen-path';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { DisplayEvent, DrawEvent } from '../vocab/events';
import { ContainerDisplay } from './container-display';
import { registerDisplay } from './factory';
import { boxOfLines, KGraphic } from './k-graphic';
import { PenMarkers } from './pen-markers';
import type { SvgShape } from './svg-shape';

export type PenRecord = DisplayJSON &
  PenPath & {
    type: typeof DisplayType.PEN;
    width: number;
    height: number;
    isFill: boolean;
    lineColor?: number;
    fillColor?: number;
  };

/** The fields of a record that concern the line's look. The others belong to the pen. */
const LINE_FIELDS = [
  'isFill',
  'enableFill',
  'fillColor',
  'lineColor',
  'layerTag',
  'layerColor',
  'viewType',
  'fill',
  'stroke',
  'refId',
  '_setStyleMode',
] as const;

/** The pen's line. While the pen draws, it also has a segment to the pointer. */
class PenLine extends KGraphic {
  pointer?: Point;

  constructor(private readonly pen: PenDisplay) {
    super();
    this.eventMode = 'none';
  }

  protected override buildPath(): PathData {
    const path = PathData.fromCommands(penCommands(this.pen));
    const last = this.pen.points.at(-1);
    if (this.pointer && last) {
      // Starts a contour of its own at the last anchor, so that the segment to the pointer isn't
      // joined into the pen's path.
      path.moveTo(last.x, last.y);
      path.lineTo(this.pointer.x, this.pointer.y);
    }
    return path;
  }

  protected override measure(bounds: Rect): Rect {
    return boxOfLines(bounds);
  }

  protected override parseShape(): boolean {
    // Records don't change the line's path, as it comes from the pen's points.
    return false;
  }

  /** Keeps the stroke's width when the pen is scaled. */
  override getRelativeTransform(): Matrix {
    this.pen.updateLocalTransform();
    return this.pen.localTransform;
  }
}

/** A path that the user draws point by point and edits on the canvas. */
export class PenDisplay extends ContainerDisplay implements PenPath {
  override type: string = DisplayType.PEN;
  points: Point[] = [];
  /**
   * The handles, by the index of their anchor. An anchor without an entry is a corner.
   */
  controlPoints: Record<number, Point[]> = {};
  isDone = false;
  readonly lineGraphics = new PenLine(this);
  private readonly markers = new PenMarkers(this);

  constructor(record?: DisplayPatch) {
    super();
    this.addChild(this.lineGraphics);
    if (!record) return;
    const { offsetX, offsetY } = record;
    this.parseJSON(record);
    this.type = DisplayType.PEN;
    this.position.set(offsetX ?? this.x, offsetY ?? this.y);
    // A record without points leaves the pen ready for drawing. With points it counts as finished.
    if (this.points.length === 0) return;
    this.eventMode = 'static';
    this.isDone = true;
  }

  get editing(): boolean {
    return this.markers.isEditing;
  }

  override toJSON(relativeContainer: Container): PenRecord {
    const { width, height, isFill, fillColor, lineColor } = this.lineGraphics.toJSON(this);
    return Object.assign(super.toJSON(relativeContainer), {
      type: DisplayType.PEN,
      points: copyData(this.points),
      controlPoints: copyData(this.controlPoints),
      isFill,
      fillColor,
      lineColor,
      width: width * Math.abs(this.scale.x),
      height: height * Math.abs(this.scale.y),
    });
  }

  override parseJSON(record: DisplayPatch & Partial<PenPath>): void {
    super.parseJSON(record);
    // Points and handles that the record lacks stay, so a partial record works as a patch.
    if (record.points) this.points = copyData(record.points);
    if (record.controlPoints) this.controlPoints = copyData(record.controlPoints);
    const given = LINE_FIELDS.filter((field) => record[field] !== undefined);
    this.lineGraphics.parseJSON(Object.fromEntries(given.map((field) => [field, record[field]])));
    this.displayStyle = this.lineGraphics.displayStyle;
    this.config = this.lineGraphics.config;
    this.isFill = this.lineGraphics.isFill;
    this.enableFill = this.lineGraphics.enableFill;
    // Closedness is tested against undefined, because a record that sets it to false needs a
    // redraw too.
    if (record.points || record.controlPoints || record.isClosePath !== undefined) this.drawLine();
    // If the record has a scale, that is more exact than its size.
    if (record.scale) return;
    if (typeof record.width === 'number') this.width = record.width;
    if (typeof record.height === 'number') this.height = record.height;
    // The stroke depends on the pen's scale through getRelativeTransform(), and the size may just
    // have changed that scale.
    this.lineGraphics.reDraw();
  }

  /** Draws the path, with a segment to the pointer if one is given. */
  drawLine(pointer?: Point): void {
    // Without an argument this removes the segment of the last call. The hit area comes last, as
    // it belongs to the line that has just been drawn.
    this.lineGraphics.pointer = pointer;
    this.lineGraphics.isClosePath = this.isClosePath;
    this.lineGraphics.draw();
    this.setupHitArea();
  }

  private setupHitArea(): void {
    const { lineGraphics, points } = this;
    const [first, second] = points;
    // Two anchors with handles may form a curve, so the simple hit area is kept for pairs without
    // any.
    const isSegment = points.length === 2 && Object.keys(this.controlPoints).length === 0;
    if (isSegment) lineGraphics.addLineHitArea(first!, second!);
    else lineGraphics.addHitArea();
    // A filled path is hit on its shape. While it is edited, it has no hit area, as its markers may lie outside of it.
    const hasArea = !this.editing && (isSegment || !lineGraphics.enableFill);
    this.hitArea = hasArea ? lineGraphics.hitArea : null;
  }

  // Drawing the path.

  start(point: Point): void {
    if (this.editing) return;
    // A closing point isn't added to the list. It closes the path and ends the drawing.
    if (isClosingPoint(point, this.points)) {
      this.isClosePath = true;
      this.done();
      return;
    }
    this.points.push({ x: point.x, y: point.y });
    this.update(point);
    this.eventMode = 'static';
    this.emit(this.points.length === 1 ? DrawEvent.DRAW_BEGIN : DrawEvent.DRAW_UPDATE, this);
  }

  update(pointer: Point): void {
    if (this.editing || this.points.length === 0) return;
    this.drawLine(pointer);
    this.markers.drawPoints();
  }

  /** Lifting the pointer doesn't end the drawing. */
  end(): void {}

  override done(): void {
    this.isDone = true;
    this.eventMode = 'static';
    // Has to come before drawLine(): clearing ends the edit, and the hit area depends on whether
    // the pen is being edited.
    this.markers.clear();
    this.drawLine();
    this.emit(DrawEvent.DRAW_DONE, this);
  }

  enterEditMode(): void {
    this.markers.edit();
    this.setupHitArea();
  }

  /** Takes over another path, as for undo. `finish` also ends the edit. */
  updateData({ points, isClosePath, controlPoints }: PenPath, finish = false): void {
    // Copied, as dragging a marker changes them.
    this.points = copyData(points);
    this.isClosePath = isClosePath;
    this.controlPoints = copyData(controlPoints);
    if (finish) {
      this.done();
      return;
    }
    // Read before clear(), which resets it. The markers are rebuilt because the new path may have
    // fewer anchors. A finished pen that isn't being edited gets none.
    const { editing } = this;
    this.drawLine();
    this.markers.clear();
    if (editing) this.enterEditMode();
    else if (!this.isDone) this.markers.drawPoints();
  }

  undo(): void {
    this.clear();
  }

  highlightBound(): void {
    if (this.isDone && !this.editing) this.lineGraphics.highlightBound();
  }

  reset(): void {
    if (this.isDone && !this.editing) this.lineGraphics.reset();
  }

  transformCommit(): void {
    this.lineGraphics.transformCommit();
    this.emit(DisplayEvent.ATTRS_CHANGED, 'matrix');
  }

  /**
   * The line has the shape, so questions about points and bounds are passed on to it.
   */
  override containsPointExact(point: Point): boolean {
    return this.lineGraphics.containsPointExact(point);
  }

  containsPoint(point: Point): boolean {
    return this.lineGraphics.containsPoint(point);
  }

  getRealBounds(bounds?: Bounds): Bounds {
    return this.lineGraphics.getRealBounds(bounds);
  }

  getRealPoints(relativeContainer?: Container): Point[][] {
    return this.lineGraphics.getRealPoints(relativeContainer);
  }

  generateCommands(): PathCommand[] {
    return [...penCommands(this)];
  }

  toPathData(): PathData {
    return PathData.fromCommands(penCommands(this));
  }

  getSVGShape(): SvgShape {
    // Empty text stays empty below, instead of becoming a single space.
    const text = writePath(penCommands(this), { cmdSeparator: ' ', numberSeparator: ' ' });
    return { tag: 'path', attrs: { d: text && `${text} ` } };
  }
}

registerDisplay(DisplayType.PEN, (record) => new PenDisplay(record));
