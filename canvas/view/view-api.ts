import type { CanvasContext } from '../core/canvas-context';
import type { Display } from '../displays/display';
import type { Point, Size } from '../geometry/types';
import type { ViewportAlignMode } from '../vocab/layout';
import { ToolMode } from '../vocab/tools';
import { Resizing } from './resizing';

const NO_OFFSET = { left: 0, top: 0 };

export function viewApi(context: CanvasContext) {
  const { modes, plugins, scene, selection, surface, view } = context;
  const resizing = new Resizing(context);
  const notifyZoom = () => plugins.notify({ eventName: 'ZOOM_CHANGE' });
  const zoomTo = (zoom: number, keepsCenter: boolean) =>
    view.zoomAt(zoom, keepsCenter ? undefined : { x: view.x, y: view.y }, 'manual');

  return {
    get viewport() {
      return view;
    },

    get viewportScaled(): number {
      return view.zoom;
    },
    setZoom(zoom: number, keepsCenter = true): void {
      zoomTo(zoom, keepsCenter);
      notifyZoom();
    },
    /** Doesn't tell the plugins. */
    zoomPercent: (zoom: number, keepsCenter = true) => zoomTo(zoom, keepsCenter),
    emitViewportZoomChanged: notifyZoom,
    setViewportToFit(mode = resizing.scaleMode): void {
      view.align(mode);
      notifyZoom();
    },
    /** Zooms so that the displays or groups with these ids fill the view. */
    setDisplaysToFit(keys: string[], { includeNotInteractive = false } = {}): void {
      const wanted = new Set(keys);
      const isMeant = ({ id, groupTag }: Display) => wanted.has(id) || wanted.has(groupTag);
      view.focusDisplay(scene.query({ scope: 'all', includeNotInteractive }).filter(isMeant));
    },
    get scaleMode(): ViewportAlignMode | undefined {
      return resizing.scaleMode;
    },

    getViewCenter: () => view.getViewCenter(),
    isPointInView: (point: Point) => view.isPointInView(point),
    /** Converts a point of the page. */
    clientPointToViewportPoint({ x, y }: Point): Point {
      const { left, top } = surface.canvas?.getBoundingClientRect() ?? NO_OFFSET;
      return view.toWorld({ x: x - left, y: y - top });
    },
    getPointByViewport: ({ global }: { global: Point }) => view.toWorld(global),
    get selectedGroupBoundCenter(): Point {
      return view.toWorld(selection.transformer.groupBounds.center);
    },

    get isDragMode(): boolean {
      return view.isDragMode;
    },
    /** Lasts as long as the host wants, such as while a key is pressed. The tool and the selection stay. */
    toDragMode(): void {
      if (view.isDragMode) return;
      view.toDragMode();
      modes.updateEditModeCursor(ToolMode.DRAG);
    },
    toWheelMode(): void {
      if (!view.isDragMode) return;
      view.toWheelMode();
      if (modes.curMode === ToolMode.DRAG) modes.updateEditMode(ToolMode.SELECT);
      else modes.updateEditModeCursor(modes.curMode ?? ToolMode.SELECT);
    },
    /** Does nothing, as there is no such mode, but hosts call it. */
    toZoomMode(): void {},

    resize: resizing.resize.bind(resizing),
    resizeCanvas: resizing.resizeCanvas.bind(resizing),
    handleCanvasResize: resizing.handleCanvasResize.bind(resizing),
    resizeStage: resizing.resizeStage.bind(resizing),
    resizeViewport: resizing.resizeViewport.bind(resizing),
    handleDPRChange: () => surface.followPixelRatio(),

    /** Reduces the image to fit into the world, but never enlarges it. */
    fitImageToViewport(image: Size): void {
      const { width, height } = image;
      const { worldWidth, worldHeight } = view;
      const scale = Math.min(1, worldWidth / width, worldHeight / height);
      Object.assign(image, { width: width * scale, height: height * scale });
    },
  };
}
