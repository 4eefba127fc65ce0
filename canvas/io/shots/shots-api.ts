/*
 * Offers pictures and boxes of displays, bound to one canvas context. Most pictures go through
 * getDisplaysShot, which paints a list of displays into an area that the caller measures
 * separately. So a filtered picture can keep the frame of the unfiltered design. The thumbnail
 * runs inside paintFinished, which supplies the displays even during an edit, and shots by query
 * or id are left to shootDisplays.
 */
import { Container } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import { type DisplayQuery, resolveDisplays } from '../../core/resolve-displays';
import { imageToDataURL } from '../../displays/bitmap/image-conversion';
import { createCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import { filterDisplaysByType } from '../../displays/display-tree';
import { fitScale } from '../../geometry/sizes';
import type { Rect, Size } from '../../geometry/types';
import { paintFinished } from './finished-copies';
import { limitScale, type ShotOptions, shootDisplays } from './object-shot';
import { paintDisplays } from './paint-displays';
import { displaysRect } from './shot-rects';
import { copyDisplay } from './stage';

interface TypeFilter {
  /** Types of displays. */
  include?: readonly string[];
  exclude?: readonly string[];
}

interface PartShotOptions extends TypeFilter {
  scaleNum?: number;
}

interface LayerShotOptions extends PartShotOptions {
  targetSize?: Partial<Size>;
  withStroke?: boolean;
  /** Shows the whole world, with the design at its place. */
  onlyViewportArea?: boolean;
}

/** Pictures of displays only, without anything else on the canvas. */
export function shotsApi(context: CanvasContext) {
  const { scene, selection, view } = context;

  // The area is in world units and decides the frame, whatever the displays cover. An area of 50
  // by 20 at scale 2 gives `width` 50 and `oWidth` 100.
  async function getDisplaysShot(displays: readonly Display[], area: Rect, scaleNum?: number) {
    const scale = limitScale(area, scaleNum);
    // Rounds to the nearest pixel instead of up: 10.2 units at scale 2 are 20.4 pixels and become
    // 20, not 21.
    const canvas = await paintDisplays(context, displays, { area, scale, rounding: Math.round });
    return {
      canvas,
      width: area.width,
      height: area.height,
      oWidth: canvas.width,
      oHeight: canvas.height,
    };
  }

  // The default is evaluated at each call, so it measures the design as it is then.
  const layerRect = (displays: readonly Display[] = scene.query(), withStroke?: boolean) =>
    displaysRect(displays, view.displayLayer, withStroke);

  async function shootLayer(
    displays: Display[],
    {
      include = [],
      exclude = [],
      onlyViewportArea = false,
      targetSize,
      withStroke = true,
      scaleNum,
    }: LayerShotOptions = {},
  ) {
    // With a type filter the result holds a data URL and sizes, otherwise a canvas and its scale.
    // Callers have to know which of the two they asked for.
    if (include.length > 0 || exclude.length > 0) {
      const shown = filterDisplaysByType(displays, { include, exclude });
      // Measures all displays, not only those shown, so that what remains keeps its place in the
      // frame.
      const { canvas, ...size } = await getDisplaysShot(shown, layerRect(displays), scaleNum);
      return { url: imageToDataURL(canvas), ...size };
    }
    const area = layerRect(displays, withStroke);
    const scale = limitScale(area, targetSize ? fitScale(area, targetSize as Size) : scaleNum);
    const canvas = await paintDisplays(context, displays, { area, scale, padding: 1 });
    if (!onlyViewportArea) return { canvas, scaleNum: scale };
    const world = createCanvas({ width: view.worldWidth * scale, height: view.worldHeight * scale });
    // The picture has a padding of 1 pixel, which is taken off again here. For an area that starts
    // at 10 and a scale of 2, the content belongs at pixel 20, so the picture is drawn from 19.
    world.context.drawImage(canvas, area.x * scale - 1, area.y * scale - 1);
    return { canvas: world.canvas, scaleNum: scale };
  }

  return {
    getDisplaysShot,
    getSpecifiedDisplaysShotById: (options?: ShotOptions) => shootDisplays(context, options),
    // The box covers the whole selection, including displays that the filter leaves out.
    getSelectedShot: ({ scaleNum, ...types }: PartShotOptions = {}) =>
      getDisplaysShot(
        filterDisplaysByType([...selection.displays], types),
        view.getGroupBounds([...selection.displays], true),
        scaleNum,
      ),
    getAllDisplaysShot: ({ scaleNum, ...types }: PartShotOptions = {}) =>
      getDisplaysShot(filterDisplaysByType(scene.query(), types), layerRect(), scaleNum),
    getSpecifiedDisplaysShot: ({
      targetDisplays,
      scaleNum,
    }: {
      targetDisplays: readonly Display[];
      scaleNum?: number;
    }) => getDisplaysShot(targetDisplays, displaysRect(targetDisplays, view), scaleNum),

    /** A thumbnail of the design. */
    getDisplayLayerShot: (options?: LayerShotOptions) =>
      paintFinished(context, (displays) => shootLayer(displays, options)),

    // The default only covers undefined. An explicit null also falls back to the display layer.
    getDisplaysBounds: (
      displays: DisplayQuery,
      { relativeEle = view.displayLayer }: { relativeEle?: Container | null } = {},
    ) => displaysRect(resolveDisplays(context, displays), relativeEle ?? view.displayLayer),
    getDisplayLayerBounds: () => layerRect(),

    /** The caller has to destroy the container with the copies after painting them. */
    async cloneDisplaysForShot(displays: readonly Display[]) {
      // A display that can't be copied is left out, so the copies may be fewer than the displays
      // and must not be matched by index.
      const clonedDisplays = displays.flatMap((display) => copyDisplay(context, display) ?? []);
      const tempContainer = new Container({ children: clonedDisplays });
      // The copies are handed over only when their computations are done, so the caller can paint
      // them at once.
      await Promise.all(clonedDisplays.map((display) => display.asyncRenderComputeTask()));
      return { clonedDisplays, tempContainer };
    },
  };
}
