import { Container, type ContainerOptions, type ObservablePoint, Rectangle } from 'pixi.js';
import { uuid } from '@/common/ids';
import { createTaggedLogger } from '@/common/log';
import { copyData } from '@/common/plain-data';
import { applyMatrix, IDENTITY, invertMatrix } from '../geometry/matrix';
import type { PathData } from '../geometry/path-data';
import { degToRad, radToDeg } from '../geometry/points';
import { boundsToRect, pointsBounds, rectCorners } from '../geometry/rects';
import type { Matrix, Point } from '../geometry/types';
import { isPaintVisible, isStrokePaintVisible, mergeDisplayStyle } from '../paint/display-style';
import { MM_PER_PT } from '../vocab/constants';
import { defaultDisplayConfig } from '../vocab/defaults';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import type { DisplayConfig, DisplayStyle, DisplayStylePatch } from '../vocab/display-style';
import { PointEventsMode, ViewType } from '../vocab/display-types';
import { DisplayEvent } from '../vocab/events';
import { matrixIn, worldMatrix } from './transforms';

const log = createTaggedLogger('[display]');

/** Fields that are taken from a record as they are. If the record lacks one, it stays. */
const PLAIN_FIELDS = [
  'type',
  'lockRatio',
  'isClosePath',
  'layerTag',
  'layerColor',
  'visible',
  'originColor',
  'enableTransform',
  'visibleState',
  'lockState',
  'name',
  'resourceOrigin',
  'processId',
] as const;

/** Fields that are set whenever the record has the key, even to undefined. */
const KEYED_FIELDS = ['groupTag', 'zOrder', 'sourceId'] as const;

const TRANSFORM_FIELDS = ['x', 'y', 'angle', 'scale', 'skew', 'pivot'] as const;

/** Removes noise in the last digits, which would make a loaded record differ when it is saved again. */
export const settled = (value: number) => Math.round(value * 1e10) / 1e10 + 0;
const settledPoint = ({ x, y }: Point): Point => ({ x: settled(x), y: settled(y) });

/** In a damaged record a value may not be a number. Then the value before is kept. */
const numberOr = (value: number | null | undefined, before: number) =>
  value != null && Number.isFinite(Number(value)) ? Number(value) : before;

function readPoint(target: ObservablePoint, { x, y }: Partial<Point>): void {
  target.set(numberOr(x, target.x), numberOr(y, target.y));
}

/** The transform as a record has it: the place of the corner of the display's box, its angle and its scale. */
export function transformRecord(matrix: Matrix, corner: Point, { x: pivotX, y: pivotY }: Point) {
  const { a, b, c, d } = matrix;
  const rotation = Math.atan2(b, a);
  const origin = applyMatrix(matrix, { x: pivotX, y: pivotY });
  return {
    x: settled(corner.x),
    y: settled(corner.y),
    angle: settled(radToDeg(rotation)),
    scale: { x: settled(Math.hypot(a, b)), y: settled(Math.hypot(c, d)) },
    skew: { x: settled(rotation - Math.atan2(-c, d)), y: 0 },
    pivot: { x: 0, y: 0 },
    offsetX: settled(origin.x),
    offsetY: settled(origin.y),
  };
}

/** The base of every object in a design. It has an id, a group, a layer and a style. */
export class Display extends Container {
  type = '';
  override name = '';
  lockRatio = true;
  /** False for shapes that were imported without fill and stroke. */
  isValid = true;
  enableFill = true;
  isFill = false;
  originColor = '#000000';
  isClosePath = false;
  exportOption = { removeSamePoint: true };
  enableTransform = true;
  /** The user's own settings. `visible` and `enableTransform` also depend on the group and the layer. */
  visibleState = true;
  lockState = false;
  resourceOrigin = '';
  pointEvents: PointEventsMode = PointEventsMode.VISIBLE_PAINTED;
  displayStyle: DisplayStyle | undefined;
  config: DisplayConfig = { ...defaultDisplayConfig };
  sourceId?: string;
  layerTag?: string;
  layerColor?: string;
  customData?: Record<string, unknown>;
  processId?: string;
  rootComponentId?: string;
  /** True for the contours of a path that is being edited. They are displays of their own until the edit ends. */
  isContour = false;

  private ownId = '';
  private ownGroupTag = '';

  constructor(options?: ContainerOptions) {
    super(options);
    this.on('added', this.refineCurves, this);
  }

  get id(): string {
    this.ownId ||= uuid();
    return this.ownId;
  }

  set id(id: string) {
    this.ownId = id;
  }

  /** If the tag is empty, the display gets one of its own. */
  get groupTag(): string {
    this.ownGroupTag ||= uuid();
    return this.ownGroupTag;
  }

  set groupTag(tag: string) {
    this.ownGroupTag = tag;
  }

  /** The scene graph sorts the children of a container by this. */
  get zOrder(): number {
    return this.zIndex;
  }

  /** A single NaN would spoil the order of the whole design. */
  set zOrder(order: number) {
    this.zIndex = Number.isFinite(order) ? order : 0;
  }

  get viewType(): ViewType {
    return this.config.viewType ?? ViewType.LASER;
  }

  toJSON(relativeContainer: Container): DisplayJSON {
    const corner = this.getPointToRelativeElement(relativeContainer);
    return {
      id: this.id,
      name: this.name || null,
      type: this.type,
      ...transformRecord(matrixIn(this, relativeContainer), corner, this.pivot),
      localSkew: settledPoint(this.skew),
      lockRatio: this.lockRatio,
      isClosePath: this.isClosePath,
      zOrder: this.zOrder,
      sourceId: this.sourceId,
      groupTag: this.groupTag,
      layerTag: this.layerTag,
      layerColor: this.layerColor,
      visible: this.visible,
      originColor: this.originColor,
      enableTransform: this.enableTransform,
      visibleState: this.visibleState,
      lockState: this.lockState,
      resourceOrigin: this.resourceOrigin,
      customData: copyData(this.customData),
      processId: this.processId,
      rootComponentId: this.rootComponentId ?? '',
      ...copyData(this.displayStyle),
    };
  }

  parseJSON(record: DisplayPatch): void {
    if (record.id) this.id = record.id;
    for (const field of KEYED_FIELDS) {
      if (field in record) this[field] = record[field] as never;
    }
    for (const field of PLAIN_FIELDS) {
      if (record[field] !== undefined) this[field] = record[field] as never;
    }
    if (record.customData) this.customData = { ...this.customData, ...record.customData };
    if (TRANSFORM_FIELDS.some((field) => record[field] !== undefined)) this.parseTransform(record);
    this.setDisplayStyle(record);
    this.emit(DisplayEvent.ATTRS_CHANGED, record);
  }

  private parseTransform({ x, y, angle, scale, skew, pivot }: DisplayPatch): void {
    if (pivot) readPoint(this.pivot, pivot);
    if (scale) readPoint(this.scale, scale);
    if (skew) readPoint(this.skew, skew);
    if (Number.isFinite(Number(angle))) this.rotation = degToRad(Number(angle));
    readPoint(this.position, { x, y });
  }

  setDisplayStyle(patch: DisplayStylePatch): void {
    this.displayStyle = mergeDisplayStyle(this.displayStyle, patch);
  }

  /** The top-left corner of the display's own box, in the coordinates of the container. */
  getPointToRelativeElement(container: Container): Point {
    const { x, y } = this.getLocalBounds();
    return applyMatrix(matrixIn(this, container), { x, y });
  }

  /** Moves the display so that the top-left corner of its box lies at the point. */
  placeAt(point: Point, container: Container): void {
    const toParent = this.parent ? invertMatrix(matrixIn(this.parent, container)) : IDENTITY;
    const from = applyMatrix(toParent, this.getPointToRelativeElement(container));
    const to = applyMatrix(toParent, point);
    this.position.set(this.x + to.x - from.x, this.y + to.y - from.y);
  }

  /**
   * Whether the display belongs to a component, or to a path that is being edited. These replace their parts, so no command
   * may do so.
   */
  get isPart(): boolean {
    return !!this.rootComponentId || this.isContour;
  }

  isFillStyleVisible(): boolean {
    return this.viewType === ViewType.PRINT && isPaintVisible(this.displayStyle?.fill);
  }

  isStrokeStyleVisible(): boolean {
    return this.viewType === ViewType.PRINT && isStrokePaintVisible(this.displayStyle?.stroke);
  }

  /** In the laser view a display shows either its fill or its outline. */
  hasVisibleFill(): boolean {
    return this.viewType === ViewType.PRINT ? this.isFillStyleVisible() : this.enableFill && this.isFill;
  }

  hasVisibleStroke(): boolean {
    return this.viewType === ViewType.PRINT ? this.isStrokeStyleVisible() : !this.hasVisibleFill();
  }

  hasVisiblePaintArea(): boolean {
    return this.hasVisibleFill() || this.hasVisibleStroke();
  }

  /** Extends a path by the display's stroke. A stroke inside of the path changes nothing. */
  createStrokeEffectHandler(): (path: PathData) => PathData {
    return (path) => {
      const stroke = this.displayStyle?.stroke;
      if (!stroke || !this.isStrokeStyleVisible() || stroke.alignment === 0) return path;
      return path.stroke({ ...stroke, width: 2 * stroke.alignment * stroke.width * MM_PER_PT });
    };
  }

  /** Whether the display shows anything. */
  isVaild(): boolean {
    return !this.destroyed && this.isValid && (this.width > 0 || this.height > 0);
  }

  /** Whether the display belongs in the design, even if it shows nothing now. */
  isWorthKeeping(): boolean {
    return this.isVaild();
  }

  /** Whether a point, in the display's own coordinates, lies on its visible area. */
  containsPointExact(point: Point): boolean {
    log.warn('containsPointExact not implemented', point);
    return false;
  }

  /** Completes what a display needs before it is rendered off screen. */
  async asyncRenderComputeTask(): Promise<void> {}

  /** The displays that this one consists of. Other children only help to draw it. */
  get displays(): Display[] {
    return [];
  }

  /** Cuts curves into more lines if they are shown larger than they were drawn for, as in another parent. */
  refineCurves(): void {
    for (const display of this.displays) display.refineCurves();
  }

  /** The box with strokes on the stage, also for a hidden display. */
  getStrokeBounds(): Rectangle {
    const { x, y, width, height } = boundsToRect(
      pointsBounds(rectCorners(this.getLocalBounds(), worldMatrix(this))),
    );
    return new Rectangle(x, y, width, height);
  }
}
