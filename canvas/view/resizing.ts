import type { CanvasContext } from '../core/canvas-context';
import type { Sides } from '../core/canvas-options';
import type { Size } from '../geometry/types';
import { ViewportAlignMode } from '../vocab/layout';

/** In screen pixels. The space for the host's bars on the left, right, top and bottom. */
export interface Insets {
  lw: number;
  rw: number;
  th: number;
  bh: number;
}

export interface ViewportSize extends Partial<Size> {
  /** The size of the world. */
  viewportWidth?: number;
  viewportHeight?: number;
  scaleMode?: ViewportAlignMode;
  gridOption?: Record<string, unknown>;
  viewportWorldPadding?: Partial<Sides>;
}

const NO_INSETS: Insets = { lw: 0, rw: 0, th: 0, bh: 0 };

/** Updates the view, the plugins and the host when the screen or the world changes its size. */
export class Resizing {
  /** The way in which the view was last fitted. */
  scaleMode: ViewportAlignMode | undefined;
  /** Set while the host resizes the canvas for its bars. The design then keeps its place on the screen. */
  private insets: Insets | undefined;

  constructor(private readonly context: CanvasContext) {
    context.surface.on('resize', (size) => {
      context.plugins.call('beforeFollowingSurface');
      this.followSurface(size);
      context.plugins.call('afterFollowingSurface');
    });
  }

  private followSurface({ width, height }: Size): void {
    const { insets } = this;
    this.insets = undefined;
    if (insets) {
      this.handleCanvasResize(width, height, insets);
      return;
    }
    const { plugins, view } = this.context;
    const { isFitted, zoom } = view;
    const center = view.getViewCenter();
    this.resizeViewport({
      width,
      height,
      scaleMode: this.scaleMode,
      viewportWorldPadding: view.worldPadding,
    });
    // If the user has moved the view, it keeps showing the same place after the phone is turned.
    if (!isFitted) view.lookAt(center, zoom);
    plugins.call('resize', width, height);
  }

  private resizeAround(insets: Insets, size: Size): void {
    const { surface } = this.context;
    if (!surface.isRendering && this.context.options.shareContext) return;
    this.insets = insets;
    surface.resize(size);
  }

  /** Resizes the canvas to the size of its element on the page. */
  resize(insets = NO_INSETS): void {
    const { canvas, width, height } = this.context.surface;
    this.resizeAround(insets, {
      width: canvas?.clientWidth || width,
      height: canvas?.clientHeight || height,
    });
  }

  /** Resizes the canvas to the screen without the insets. */
  resizeCanvas(insets = NO_INSETS): void {
    const { screenWidth, screenHeight } = this.context.view;
    const { lw, rw, th, bh } = insets;
    this.resizeAround(insets, { width: screenWidth - lw - rw, height: screenHeight - th - bh });
  }

  /** Keeps the zoom, and the world's distance from the right and lower edge of the screen. */
  handleCanvasResize(width: number | undefined, height: number | undefined, { rw, bh }: Insets): void {
    const { selection, view } = this.context;
    const { worldWidth, worldHeight, zoom, screenWidth, screenHeight } = view;
    const newWidth = width || screenWidth;
    const newHeight = height || screenHeight;
    const rightGap = screenWidth - worldWidth * zoom - view.x - rw;
    const bottomGap = screenHeight - worldHeight * zoom - view.y - bh;
    this.resizeStage(newWidth, newHeight, worldWidth, worldHeight);
    view.zoomAt(zoom, undefined, 'manual');
    this.context.plugins.notify({ eventName: 'ZOOM_CHANGE' });
    view.updatePosition(newWidth - worldWidth * zoom - rightGap, newHeight - worldHeight * zoom - bottomGap);
    selection.transformer.updateGroupBounds();
  }

  resizeStage(width: number, height: number, viewportWidth: number, viewportHeight: number): void {
    const { plugins, view } = this.context;
    const { scaleMode } = this;
    this.resizeViewport({
      width,
      height,
      viewportWidth,
      viewportHeight,
      scaleMode,
      viewportWorldPadding: view.worldPadding,
    });
    plugins.call('resize', width, height);
  }

  /** Without a padding, the old one is removed. */
  resizeViewport({ gridOption, viewportWorldPadding, ...size }: ViewportSize): void {
    const { events, id, plugins, surface, view } = this.context;
    const { worldWidth, worldHeight, worldPadding: before } = view;
    const { width = surface.width, height = surface.height } = size;
    const { viewportWidth = worldWidth, viewportHeight = worldHeight } = size;
    this.scaleMode = size.scaleMode ?? ViewportAlignMode.AUTO;
    view.resize({ width, height }, { width: viewportWidth, height: viewportHeight }, this.scaleMode);
    plugins.call('onWorldResize', { width: viewportWidth, height: viewportHeight, ...gridOption });
    if (viewportWidth !== worldWidth || viewportHeight !== worldHeight) {
      events.emit('VIEWPORT_RESIZE', { viewportWidth, viewportHeight, id });
    }
    view.setWorldPadding(viewportWorldPadding);
    const padding = view.worldPadding;
    const sides = Object.keys(padding) as (keyof Sides)[];
    if (sides.some((side) => padding[side] !== before[side])) {
      events.emit('VIEWPORT_WORLD_PADDING_CHANGE', padding);
    }
  }
}
