import { Container } from 'pixi.js';
import type { CanvasView } from '../core/canvas-context';
import type { DisplayQueryOptions, Sides, ViewportConfig } from '../core/canvas-options';
import { destroyEmpty } from '../core/destroy-empty';
import { isOutSide, queryWorld } from '../core/display-queries';
import type { Display } from '../displays/display';
import { getDisplaysBounds } from '../displays/display-bounds';
import { boundsToRect } from '../geometry/rects';
import type { Point, Rect, Size } from '../geometry/types';
import { defaultViewportConfig } from '../vocab/defaults';
import type { DisplayPatch } from '../vocab/display-json';
import { LayerScope, type ViewportAlignMode } from '../vocab/layout';
import { Backdrop } from './backdrop';
import type { BackgroundPicture } from './background-picture';
import { type BackgroundOptions, Backgrounds, type LocalBackgroundOptions } from './backgrounds';
import { Camera, ViewStep } from './camera';
import { CaptureMarker, type MarkerOptions } from './capture-marker';
import type { ScreenArea } from './fit';
import type { WheelMode } from './wheel';

export const LAYER_CLEARING = 'layer-clearing';
export const LAYER_CLEARED = 'layer-cleared';

const NO_PADDING: Sides = { top: 0, right: 0, bottom: 0, left: 0 };

export interface ViewUpdate
  extends Partial<Pick<ScreenArea, 'offsetX' | 'offsetY' | 'offsetRight' | 'offsetBottom'>> {
  gridInstance?: Container;
  gridVisible?: boolean;
  backdropVisible?: boolean;
  interactive?: boolean;
  focusOffsetRatio?: number;
  /** The misspelling has to stay, as every host uses it. */
  isRezieAlign?: boolean;
}

/**
 * The world on the screen. It is a render group, so panning and zooming change only one matrix, even with thousands of
 * displays.
 */
export class CanvasViewport extends Camera implements CanvasView {
  readonly bgLayer = new Container({ label: 'bgLayer', zIndex: -1, eventMode: 'none' });
  readonly displayLayer = new Container({ label: 'displayLayer', sortableChildren: true, eventMode: 'none' });
  readonly tempLayer = new Container({ label: 'tempLayer' });
  readonly backgrounds: Backgrounds;
  isDragMode = false;
  wheelMode: WheelMode = { scrolls: true, pinches: true, zooms: false };
  /** Whether the world is aligned again when the screen changes its size. */
  isResizeAlign: boolean;
  focusOffsetRatio: number;
  private readonly backdrop: Backdrop;
  private readonly captureMarker = new CaptureMarker(this);
  private padding = NO_PADDING;

  constructor(config: ViewportConfig, screen: Size) {
    const options = { ...defaultViewportConfig, ...config };
    super(options, screen);
    this.focusOffsetRatio = options.focusOffsetRatio;
    this.isResizeAlign = options.isRezieAlign ?? true;
    this.backdrop = new Backdrop(options);
    this.backgrounds = new Backgrounds({ width: this.worldWidth, height: this.worldHeight });
    this.bgLayer.addChild(this.backdrop, this.backgrounds);
    // Makes sure that the layer is never without a child when it is queried or sorted.
    this.displayLayer.addChild(new Container({ label: 'emptyLayer' }));
    this.addChild(
      this.bgLayer,
      new Container({ label: 'layerContainer', eventMode: 'none', children: [this.displayLayer] }),
      this.tempLayer,
      this.captureMarker,
    );
    this.align();
    this.setWorldPadding(options.worldPadding);
  }

  set displayLayerVisible(isVisible: boolean) {
    this.displayLayer.visible = isVisible;
  }

  get worldPadding(): Sides {
    return { ...this.padding };
  }

  get worldContentWidth(): number {
    return this.worldWidth - this.padding.left - this.padding.right;
  }

  get worldContentHeight(): number {
    return this.worldHeight - this.padding.top - this.padding.bottom;
  }

  get worldRect(): Rect {
    return { x: 0, y: 0, width: this.worldWidth, height: this.worldHeight };
  }

  /** Sets what the wheel does. By default it scrolls, and zooms after a pinch on a trackpad. */
  toWheelMode(scrolls = true, pinches = true, zooms = false, center?: Point): void {
    this.cursor = 'default';
    this.wheelMode = { scrolls, pinches, zooms, center };
    this.isDragMode = false;
  }

  toDragMode(): void {
    this.cursor = 'grab';
    this.wheelMode = { ...this.wheelMode, scrolls: false };
    this.isDragMode = true;
  }

  focusDisplay(displays: Display[]): void {
    if (displays.length === 0) return;
    const { x, y, width, height } = this.getGroupBounds(displays, true);
    this.fit(false, width, height, this.focusOffsetRatio);
    const { zoom, focusOffsetRatio } = this;
    const corner = this.alignment('center', 'center', width * zoom, height * zoom, focusOffsetRatio);
    this.position.set(corner.x - x * zoom, corner.y - y * zoom);
    this.report(ViewStep.ZOOMED);
  }

  /** The upright box around the displays, in the world if `isLocal` is true, else on the screen. */
  getGroupBounds(displays: Display[], isLocal = false): Rect {
    return boundsToRect(getDisplaysBounds(displays, isLocal ? this : undefined));
  }

  resize(screen: Size, world: Size, mode?: ViewportAlignMode): void {
    Object.assign(this.screen, { width: screen.width, height: screen.height });
    this.worldWidth = world.width;
    this.worldHeight = world.height;
    if (this.isResizeAlign) this.align(mode);
    this.backdrop.resize(world);
    this.backgrounds.resize(world);
  }

  /** Sides that aren't finite numbers become 0. Without an argument, all do. */
  setWorldPadding(padding: Partial<Sides> = {}): void {
    const side = (value: unknown) => (Number.isFinite(value) ? (value as number) : 0);
    const { top, right, bottom, left } = padding;
    this.padding = { top: side(top), right: side(right), bottom: side(bottom), left: side(left) };
  }

  getContainer(name?: string): Container {
    return name === LayerScope.tempLayer ? this.tempLayer : this.displayLayer;
  }

  addToContainer(display: Container, name?: string): void {
    const layers: Record<string, Container> = {
      bgLayer: this.bgLayer,
      displayLayer: this.displayLayer,
      tempLayer: this.tempLayer,
    };
    (layers[name ?? ''] ?? this).addChild(display);
  }

  addToLayer(...displays: Display[]): Display[] {
    if (displays.length > 0) this.displayLayer.addChild(...displays);
    return displays;
  }

  /** Removes all displays without a record, for a host that is about to show another design. The layers stay. */
  clearLayer(): void {
    this.emit(LAYER_CLEARING);
    for (const display of this.getInteractiveElements()) {
      const { parent } = display;
      display.destroy({ children: true });
      destroyEmpty(parent, [this.displayLayer, this.tempLayer, this]);
    }
    this.emit(LAYER_CLEARED);
  }

  getInteractiveElements(options?: DisplayQueryOptions): Display[] {
    return queryWorld(this, options);
  }

  /** Whether the display lies completely outside of the range. By default this is the world. */
  isOutSide(display: Display, range = this.worldRect, tolerance?: number): boolean {
    return isOutSide(display, range, this, tolerance);
  }

  updateInteractivedDisplay(attributes: DisplayPatch): void {
    for (const display of this.getInteractiveElements()) display.parseJSON({ ...attributes });
  }

  updateCursor(cursor: string): void {
    this.cursor = cursor;
  }

  // Pictures below the design.

  get backgroundSprite(): BackgroundPicture | undefined {
    return this.backgrounds.sprite;
  }

  get isBackgroundVisible(): boolean {
    return this.backgrounds.visible;
  }

  get backgroundImageData(): ImageData | null {
    return this.backgrounds.sprite?.pixels ?? null;
  }

  /** Anything that isn't a picture just removes the old one. */
  set backgroundImage(image: unknown) {
    this.backgrounds.setImage(image);
  }

  destroyBackgroundImage(): void {
    this.backgrounds.setImage(null);
  }

  fitBGToCenter(): void {
    this.backgrounds.centerSprite();
  }

  updateBackgroundImage(options?: BackgroundOptions, image?: unknown): void {
    this.backgrounds.update(options, image);
  }

  setLocalBackgroundImage(image: unknown, options?: LocalBackgroundOptions): void {
    this.backgrounds.setLocalImage(image, options);
  }

  updateLocalBackgroundImage(options?: LocalBackgroundOptions): void {
    this.backgrounds.updateLocal(options);
  }

  setLocalBackdropVisible(isVisible: boolean): void {
    this.backgrounds.isLocalVisible = isVisible;
  }

  /** Lets the user choose a position, which is then sent as "GET_POSITION". */
  setupAssistantEle(options?: MarkerOptions): (isConfirmed?: boolean) => void {
    return this.captureMarker.start(options);
  }

  /** Changes the options without aligning the view again. */
  updateViewportConfig(config: ViewUpdate): void {
    const { gridInstance } = config;
    if (gridInstance) gridInstance.visible = config.gridVisible ?? gridInstance.visible;
    this.backdrop.visible = config.backdropVisible ?? this.backdrop.visible;
    this.interactiveChildren = config.interactive ?? this.interactiveChildren;
    this.focusOffsetRatio = config.focusOffsetRatio ?? this.focusOffsetRatio;
    this.isResizeAlign = config.isRezieAlign ?? this.isResizeAlign;
    for (const side of ['offsetX', 'offsetY', 'offsetRight', 'offsetBottom'] as const) {
      if (typeof config[side] === 'number') this.screen[side] = config[side];
    }
  }
}
