import { ColorMatrixFilter, Container, Sprite } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { getMaskedImage } from '../../displays/bitmap/bitmap-image';
import { imageToCanvas } from '../../displays/bitmap/image-conversion';
import { releaseCanvas } from '../../displays/bitmap/plain-canvas';
import { limitedSize } from '../../displays/bitmap/texture-size';
import type { Display } from '../../displays/display';
import { getWorldRect } from '../../displays/display-bounds';
import { createDisplayFn } from '../../displays/factory';
import { matrixIn, setTransformFromMatrix } from '../../displays/transforms';
import { matrixOf, scaling, translation } from '../../geometry/matrix';
import { transformRectBounds } from '../../geometry/rects';
import { fitRectMatrix } from '../../geometry/sizes';
import { colorToNumber } from '../../paint/color-number';
import { DisplayType } from '../../vocab/display-types';
import { showBackdrop } from './backdrop';

const FADED = 0.2;

/**
 * Shows the traced outlines over a pale copy of the picture. Everything has the same coordinates as in the design, inside of
 * an enlarged container. So the outlines only need a new parent to become part of the design.
 */
export class ImageTracing {
  readonly container = new Container({ label: 'imageTracing' });
  traceDisplays: Display[] = [];
  /** How many pixels of the traced image one unit of the picture has. */
  imageDataScale = 1;
  private readonly silhouette: Sprite;
  private readonly mold: Sprite;
  private readonly hideBackdrop: () => void;

  constructor(
    private readonly context: CanvasContext,
    readonly display: BitmapDisplay,
  ) {
    const { view } = context;
    this.hideBackdrop = showBackdrop(context);
    this.silhouette = this.copy();
    const white = new ColorMatrixFilter();
    white.matrix = [0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 1, 0];
    this.silhouette.filters = [white];
    this.mold = this.copy();
    this.mold.alpha = FADED;
    this.container.addChild(this.silhouette, this.mold);
    const shown = transformRectBounds(getWorldRect(display), matrixIn(context.surface.stage, view));
    const world = { x: 0, y: 0, width: view.worldWidth, height: view.worldHeight };
    setTransformFromMatrix(this.container, fitRectMatrix(shown, world));
    view.addChild(this.container);
  }

  /** A sprite of the visible part of the picture, at its place. */
  private copy(): Sprite {
    const { display } = this;
    const { x, y, width, height } = display.getMaskedLocalBounds();
    const sprite = Sprite.from(this.image(), true);
    const { width: pixels, height: rows } = sprite.texture;
    const fit = matrixOf(scaling(width / pixels, height / rows), translation(x, y));
    setTransformFromMatrix(sprite, matrixOf(fit, matrixIn(display, this.context.view)));
    return sprite;
  }

  private image(maxSize?: number): HTMLCanvasElement {
    const image = getMaskedImage(this.display);
    if (!maxSize) return image;
    const copy = imageToCanvas(image, limitedSize(image, maxSize));
    releaseCanvas(image);
    return copy;
  }

  /** The pixels for the tracer. For a faster result, the host can ask for a smaller image. */
  getImageData(maxSize?: number): ImageData {
    const image = this.image(maxSize);
    const { width, height } = this.display.getMaskedLocalBounds();
    // Taken from the longer side, where rounding to whole pixels matters less.
    this.imageDataScale = width > height ? image.width / width : image.height / height;
    const pixels = image.getContext('2d')!.getImageData(0, 0, image.width, image.height);
    releaseCanvas(image);
    return pixels;
  }

  /** The path's coordinates are pixels of that image. */
  addPath(dPath: string, layerColor: string, color: string): Display | undefined {
    if (!dPath || dPath === 'M0,0') return undefined;
    const { config, view } = this.context;
    // Some tracers return only the three channels of a colour.
    const number = colorToNumber(/^\d/.test(color) ? `rgb(${color})` : color);
    const display = createDisplayFn(DisplayType.PATH, {
      dPath,
      graphicX: 0,
      graphicY: 0,
      fillColor: undefined,
      lineColor: config.displayConfig.lineColor,
      layerColor,
      layerTag: `#${number.toString(16).padStart(6, '0')}`,
      isFill: false,
      enableFill: false,
      stroke: { color: number },
      originColor: color,
    });
    if (!display) return undefined;
    const { x, y } = this.display.getMaskedLocalBounds();
    const toPicture = matrixOf(scaling(1 / this.imageDataScale), translation(x, y));
    display.updateLocalTransform();
    const place = matrixOf(display.localTransform, toPicture, matrixIn(this.display, view));
    this.container.addChild(display);
    setTransformFromMatrix(display, place);
    (display as Display & { transformCommit?(): void }).transformCommit?.();
    this.traceDisplays.push(display);
    return display;
  }

  clearPaths(): void {
    for (const display of this.traceDisplays.splice(0)) display.destroy();
  }

  /** Takes the outlines out of the preview. */
  takePaths(): Display[] {
    const taken = this.traceDisplays.splice(0);
    for (const display of taken) display.removeFromParent();
    return taken;
  }

  destroy(): void {
    this.hideBackdrop();
    this.clearPaths();
    for (const sprite of [this.silhouette, this.mold]) {
      const { resource } = sprite.texture.source;
      sprite.destroy({ texture: true, textureSource: true });
      releaseCanvas(resource);
    }
    this.container.destroy({ children: true });
  }
}
