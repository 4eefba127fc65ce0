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
 * Lays the outlines that a tracer has found over a pale copy of the picture. All lies as in the design, in a container that
 * shows it larger: what is kept only changes its parent.
 */
export class ImageTracing {
  readonly container = new Container({ label: 'imageTracing' });
  traceDisplays: Display[] = [];
  /** Pixels of the traced image for each unit of the picture. */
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

  /** What one sees of the picture, where it lies. */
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

  /** For the tracer. A host that wants it sooner asks for a smaller one. */
  getImageData(maxSize?: number): ImageData {
    const image = this.image(maxSize);
    const { width, height } = this.display.getMaskedLocalBounds();
    // Rounded to whole pixels, the longer side is nearer to it.
    this.imageDataScale = width > height ? image.width / width : image.height / height;
    const pixels = image.getContext('2d')!.getImageData(0, 0, image.width, image.height);
    releaseCanvas(image);
    return pixels;
  }

  /** The path is given in pixels of that image. */
  addPath(dPath: string, layerColor: string, color: string): Display | undefined {
    if (!dPath || dPath === 'M0,0') return undefined;
    const { config, view } = this.context;
    // Some tracers give the three channels alone.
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

  /** The outlines leave the preview. */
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
