/*
 * Draws the box around the selected displays and tells which handle or cursor belongs to a pointer
 * position. The box is kept in world coordinates and is mapped to the screen whenever it is drawn
 * or hit. It is either measured from the displays or, during a drag, handed in through `follow`,
 * which turns measuring off until it is called without a box. Changes only set flags; the drawing
 * itself happens in `draw` at the next render.
 */
import { Container } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import type { HandleName, TransformerOptions } from '../../core/canvas-transformer';
import type { PointerInput } from '../../core/pointer-input';
import type { Display } from '../../displays/display';
import { calculateSelectedBox } from '../../displays/display-bounds';
import { worldMatrix } from '../../displays/transforms';
import { OrientedBounds } from '../../geometry/oriented-bounds';
import { radToDeg } from '../../geometry/points';
import { pointsBounds } from '../../geometry/rects';
import type { Bounds, Point, Size } from '../../geometry/types';
import { defaultTransformerConfig } from '../../vocab/defaults';
import type { DisplayPatch } from '../../vocab/display-json';
import { filterTransformDisplays } from '../transform';
import { BoxGraphics } from './box-graphics';
import {
  defaultHandleStyle,
  type HandlePlace,
  handleAt,
  mapBox,
  placeHandles,
  type RotatorSide,
  resizeCursor,
  rotatorSide,
} from './handles';

/**
 * The keys below the spread win over the shared defaults. As `handleModes` is empty, the mode
 * `custom` finds no style of its own and the default handle style applies.
 */
const DEFAULTS: TransformerOptions = {
  ...defaultTransformerConfig,
  scaleEnabled: true,
  translateEnabled: true,
  dragEnabled: true,
  enableClearSelected: true,
  centeredScaling: false,
  showRotatorLine: false,
  defaultHandleMode: 'custom',
  handleModes: {},
};

const ABOVE = -1;
const BELOW = 1;
/** Below this, a side counts as upright, so it points neither up nor down. */
const LEVEL = 1e-6;

/** The box around the selection. It lies above the viewport, so that its lines have the same width at every zoom. */
export class Transformer extends Container {
  /**
   * In world coordinates, so panning and zooming leave it valid.
   */
  worldBox = new OrientedBounds();
  limitSize: Readonly<Size> = { width: 0, height: 0 };
  private settings: TransformerOptions;
  private mode: string;
  private handleStyle = defaultHandleStyle;
  protected group: readonly Display[] = [];
  /** The side of the rotation handle if there is room for it on both sides. */
  private wantedSide: RotatorSide = ABOVE;
  /**
   * While true, `worldBox` comes from `follow`, and `updateGroupBounds` returns without measuring.
   */
  private isFollowing = false;
  /**
   * Asks for a full redraw, whereas `hasViewMoved` alone may be settled by shifting the finished
   * drawing.
   */
  private isOutdated = false;
  private hasViewMoved = false;
  /** The zoom and the handle's side for which the handles were last drawn. */
  private drawn: { zoom: number; side: RotatorSide | undefined } = { zoom: 0, side: undefined };
  /** True if everything selected is locked. */
  private isLocked = false;
  private readonly graphics = new BoxGraphics();

  constructor(protected readonly context: CanvasContext) {
    super({ label: 'transformer', zIndex: 1, eventMode: 'passive' });
    this.settings = { ...DEFAULTS, ...(context.options.transformerConfig as Partial<TransformerOptions>) };
    this.mode = this.settings.defaultHandleMode;
    this.styleHandles();
    this.addChild(this.graphics);
    // Pixi calls this whenever the container is rendered, so several changes between two frames
    // cost a single redraw.
    this.onRender = () => this.draw();
  }

  get options(): Readonly<TransformerOptions> {
    return this.settings;
  }

  /**
   * The merge is shallow: a given `handleModes` replaces all earlier modes. A mode picked by
   * `changeMode` stays unless `defaultHandleMode` is given too.
   */
  updateOptions(options: Partial<TransformerOptions>): void {
    this.settings = { ...this.settings, ...options };
    if (options.defaultHandleMode) this.mode = options.defaultHandleMode;
    this.styleHandles();
  }

  /** Changes the look of the handles. An unknown mode changes nothing. */
  changeMode(mode: string): void {
    if (mode in this.settings.handleModes) this.mode = mode;
    this.styleHandles();
  }

  private styleHandles(): void {
    // Spreading undefined adds nothing, so a mode without a style falls back to the defaults. This
    // merge is shallow as well: a mode that brings `shapeAttrs` replaces them as a whole.
    this.handleStyle = { ...defaultHandleStyle, ...this.settings.handleModes[this.mode]?.handleStyle };
    this.isOutdated = true;
  }

  setLimitSize(width: number, height: number): void {
    this.limitSize = { width, height };
  }

  /**
   * Following has to end first, or `updateGroupBounds` would return early and keep the old box.
   * The 0 prevents the angle of the previous selection from being carried over.
   */
  setSelection(displays: readonly Display[]): void {
    this.group = displays;
    this.isFollowing = false;
    this.updateGroupBounds(0);
  }

  /**
   * One display with a locked ratio is enough to lock the whole group. An empty group is not
   * locked.
   */
  get lockAspectRatio(): boolean {
    return this.group.some(({ lockRatio }) => lockRatio);
  }

  get groupBounds(): OrientedBounds {
    const { view } = this.context;
    return mapBox(this.worldBox, (point) => view.toScreen(point), view.zoom);
  }

  /** The upright box of the selection in the world. */
  get worldGroupBounds(): Bounds {
    // For a turned box this is larger than the box itself: 10 by 10 at 45 degrees gives about 14.1
    // by 14.1.
    return pointsBounds(this.worldBox.hull);
  }

  get worldGroupBoundsCenter(): Point {
    return this.worldBox.center;
  }

  /** The selection as a single object, for the host's panels. */
  get groupJSON(): DisplayPatch {
    if (this.group.length === 0) return {};
    // The displays may have changed since the last measurement. During a drag the box that was
    // handed in counts instead.
    if (!this.isFollowing) this.updateGroupBounds();
    const { topLeft, innerBounds, rotation } = this.worldBox;
    const { width, height } = innerBounds;
    // Brings the angle into the range from -180 to 180 degrees, so 270 becomes -90.
    const angle = radToDeg(Math.atan2(Math.sin(rotation), Math.cos(rotation)));
    // Each read takes a new id, so two reads never describe the same object.
    const id = this.context.services.newId();
    return { id, type: 'GROUP', ...topLeft, width, height, angle, lockRatio: this.lockAspectRatio };
  }

  updateGroupBounds(rotation = this.worldBox.rotation): void {
    if (this.isFollowing) return;
    const { view } = this.context;
    const box = calculateSelectedBox([...this.group], rotation);
    // The measured box is in screen pixels. At zoom 2, a side of 100 pixels becomes 50 in the
    // world; `groupBounds` does the reverse.
    this.worldBox = mapBox(box, (point) => view.toWorld(point), 1 / view.zoom);
    // Needs the new `worldBox`, as it looks at its rotation.
    this.wantedSide = isUpsideDown(this.group, this.worldBox) ? BELOW : ABOVE;
    this.isLocked = filterTransformDisplays(this.context).length === 0;
    this.graphics.setMembers(this.group);
    this.isOutdated = true;
  }

  /**
   * Without a box, following ends and the selection is measured afresh at angle 0. The flag must
   * be set before that call, which does nothing while following.
   */
  follow(box?: OrientedBounds): void {
    this.isFollowing = !!box;
    if (!box) {
      this.updateGroupBounds(0);
      return;
    }
    this.worldBox = box;
    this.isOutdated = true;
  }

  followView(): void {
    this.hasViewMoved = true;
  }

  /**
   * Undefined means that there is no rotation handle. The box must be in screen coordinates, like
   * the size of the view that goes with it.
   */
  private sideOfRotator(box: OrientedBounds): RotatorSide | undefined {
    if (!this.hasHandles || !this.settings.rotateEnabled) return undefined;
    const { screenWidth: width, screenHeight: height } = this.context.view;
    return rotatorSide(box, this.wantedSide, this.handleStyle, { width, height });
  }

  private get hasHandles(): boolean {
    return this.group.length > 0 && this.settings.handleEnabled && !this.isLocked;
  }

  /**
   * An undefined `side` passed by `draw` triggers the default too, which then works out undefined
   * once more.
   */
  private placesAround(box: OrientedBounds, side = this.sideOfRotator(box)): HandlePlace[] {
    if (!this.hasHandles) return [];
    const options = { canScale: this.settings.scaleEnabled, rotatorSide: side, style: this.handleStyle };
    // Only the unturned rectangle goes in, so whoever uses the places also needs the box with its
    // rotation.
    return placeHandles(box.innerBounds, options);
  }

  handleAt(input: Pick<PointerInput, 'screen' | 'pointerType'>): HandleName | undefined {
    if (!this.visible || !this.hasHandles) return undefined;
    const box = this.groupBounds;
    // Calls the imported function, not this method. The places are computed from the present
    // state, so a hit is right even before the next draw.
    return handleAt(this.placesAround(box), box, input);
  }

  /**
   * A cursor from the handle style comes first, then the built-in one for the handle, and the
   * inside of the box last.
   */
  cursorAt(input: Pick<PointerInput, 'screen' | 'pointerType'>): string {
    if (this.group.length === 0 || !this.visible) return 'default';
    const handle = this.handleAt(input);
    const cursor = handle && this.handleStyle.shapeAttrs[handle]?.cursor;
    if (cursor) return cursor;
    if (handle === 'rotator') return 'grab';
    if (handle) return resizeCursor(handle, this.worldBox.rotation);
    return !this.isLocked && this.groupBounds.contains(input.screen) ? 'move' : 'default';
  }

  private draw(): void {
    // `isOutdated` is copied here because the field is reset before the copy is checked a second
    // time below.
    const { isOutdated, settings, group, context, graphics } = this;
    if (!isOutdated && !this.hasViewMoved) return;
    this.isOutdated = false;
    this.hasViewMoved = false;
    // A box without a finite width cannot be drawn. The flags are already cleared, so a hidden box
    // costs nothing until the next change.
    graphics.visible = group.length > 0 && Number.isFinite(this.worldBox.innerBounds.width);
    if (!graphics.visible) return;
    const box = this.groupBounds;
    const { zoom } = context.view;
    const side = this.sideOfRotator(box);
    // After mere panning the lines keep their shape, so moving them to the new centre is enough.
    // Another zoom changes the size on screen, and another side moves the rotation handle.
    if (!isOutdated && zoom === this.drawn.zoom && side === this.drawn.side) {
      graphics.position.copyFrom(box.center);
      return;
    }
    this.drawn = { zoom, side };
    graphics.draw({
      box,
      hasOutline: settings.wireframeEnabled && settings.outWireframeEnabled,
      hasMembers: settings.wireframeEnabled && !this.isFollowing,
      hasRotatorLine: settings.wireframeEnabled && settings.showRotatorLine,
      line: settings.wireframeStyle,
      places: this.placesAround(box, side),
      style: this.handleStyle,
      state: { lockRatio: this.lockAspectRatio },
      view: context.view,
    });
  }
}

/**
 * Whether the rotation handle has to change sides. A mirrored display is measured as if it were turned by 180 degrees, so
 * its handle would be at the bottom. Nobody can tell in which direction it was mirrored, so the handle is always put at the
 * top.
 */
function isUpsideDown([display, ...others]: readonly Display[], { rotation }: OrientedBounds): boolean {
  // The matrix of a destroyed display must not be read. Several displays together have no common
  // mirroring, so their handle stays above.
  if (!display || display.destroyed || others.length > 0) return false;
  const { a, b, c, d } = worldMatrix(display);
  // A negative determinant means mirrored, as with a scale of 1 and -1. At 180 degrees the cosine
  // is -1 and the handle changes sides. At 270 degrees rounding yields about -1.8e-16, which
  // `LEVEL` keeps from counting as upside down.
  return a * d - b * c < 0 && Math.cos(rotation) < -LEVEL;
}
