import type { Container } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import type { PointerInput } from '../../core/pointer-input';
import { getDisplaysBounds } from '../../displays/display-bounds';
import { RectDisplay } from '../../displays/rect-display';
import { matrixIn, worldMatrix } from '../../displays/transforms';
import { applyMatrix, invertMatrix } from '../../geometry/matrix';
import { boundsToRect, pointsBounds, rectCorners } from '../../geometry/rects';
import type { Bounds, Point, Rect } from '../../geometry/types';
import type { CanvasButtonGroup } from '../../view/controls/canvas-button-group';
import { ViewType } from '../../vocab/display-types';
import { CropShade } from './crop-shade';
import { cropSize } from './crop-sizes';
import { type CutterConfig, createCropToolbar, placeCropToolbar } from './crop-toolbar';
import type { ImageProcessTool, ImageToolAttributes, ImageToolHost } from './image-process-tool';
import type { ClipCorners } from './pixel-processor';

/** A smaller drag counts as a tap. */
const MIN_SIDE = 1;

/**
 * Limits a value to the picture. It is rounded first, as errors from the conversion through screen coordinates would cost a
 * row of pixels.
 */
const onPicture = (value: number, length: number) => Math.min(length, Math.max(0, Number(value.toFixed(3))));

/** A box over the picture, which can be moved and resized with the selection's handles. Confirming it crops the picture. */
export class CutterTool implements ImageProcessTool {
  readonly name = 'cutter';
  readonly cursor = 'default';
  showToolBar = true;
  private box?: RectDisplay;
  private toolbar?: CanvasButtonGroup;
  private pressed?: Point;
  private readonly shade: CropShade;

  constructor(
    private readonly context: CanvasContext,
    private readonly host: ImageToolHost,
    /** The layer of the box: on the screen, if the picture moves below it, or in the world. */
    private readonly layer: Container,
    private readonly onToggle: (isShown: boolean) => void,
  ) {
    this.shade = new CropShade(
      () => context.surface,
      () => (this.isShown ? this.stageBounds : undefined),
    );
    const { stage } = context.surface;
    stage.addChildAt(this.shade, stage.getChildIndex(context.selection.transformer));
  }

  /** Whether there is a box that can be moved. While it is being drawn, it can't. */
  get isShown(): boolean {
    return !!this.selector && !this.pressed;
  }

  /** Undefined if the host has deleted the box, as it does with any selected display. */
  get selector(): RectDisplay | undefined {
    return this.box?.destroyed ? undefined : this.box;
  }

  get stageBounds(): Bounds {
    return getDisplaysBounds([this.selector!]);
  }

  private get config(): CutterConfig {
    return (this.context.config.imageProcessConfig?.cutter ?? {}) as CutterConfig;
  }

  /** The picture's box, in the coordinates of the crop box. */
  private get pictureBox(): Rect {
    const { picture } = this.host;
    const { width, height } = picture.surface;
    return boundsToRect(
      pointsBounds(rectCorners({ x: 0, y: 0, width, height }, matrixIn(picture, this.layer))),
    );
  }

  private toLayer(screen: Point): Point {
    return applyMatrix(invertMatrix(worldMatrix(this.layer)), screen);
  }

  // Drawing the box by hand.

  start({ screen }: PointerInput): void {
    if (this.selector) return;
    this.pressed = this.toLayer(screen);
    this.placeBox({ ...this.pressed, width: MIN_SIDE, height: MIN_SIDE });
  }

  update({ screen }: PointerInput): void {
    if (this.pressed) this.placeBox(this.drawnTo(screen));
  }

  private drawnTo(screen: Point): Rect {
    return boundsToRect(pointsBounds([this.pressed!, this.toLayer(screen)]));
  }

  end({ screen }: PointerInput): void {
    if (!this.pressed) return;
    const drawn = this.drawnTo(screen);
    this.pressed = undefined;
    if (drawn.width <= MIN_SIDE || drawn.height <= MIN_SIDE) this.dropBox();
    else {
      this.drawCutterArea(drawn, drawn);
      this.onToggle(true);
    }
  }

  abort(): void {
    if (!this.pressed) return;
    this.pressed = undefined;
    this.dropBox();
  }

  private placeBox({ x, y, width, height }: Rect, lockRatio = false): RectDisplay {
    let box = this.selector;
    if (!box) {
      // Not drawn itself, as the selection's frame shows its place.
      box = new RectDisplay({ width, height, isFill: false, viewType: ViewType.LASER });
      Object.assign(box, { label: 'SELECTOR', renderable: false, interactive: true });
      this.box = this.layer.addChild(box);
    }
    box.lockRatio = lockRatio;
    box.scale.set(1);
    box.parseJSON({ width, height });
    box.position.set(x, y);
    return box;
  }

  /** Takes screen pixels. Whether the ratio is locked doesn't change. */
  resize({ x, y, width, height }: Rect): void {
    const { selector } = this;
    if (!selector) return;
    const corners = [
      { x, y },
      { x: x + width, y: y + height },
    ].map((corner) => this.toLayer(corner));
    this.placeBox(boundsToRect(pointsBounds(corners)), selector.lockRatio);
    this.follow();
  }

  // Showing a box at once.

  drawCutterArea(size: { width: number; height: number }, position?: Point, lockRatio = false): void {
    const { x, y } = position ?? this.selector ?? this.pictureBox;
    const box = this.placeBox({ x, y, width: size.width, height: size.height }, lockRatio);
    this.context.selection.show([box], []);
    this.toolbar?.destroy({ children: true });
    this.toolbar = this.showToolBar
      ? createCropToolbar(this.config, {
          confirm: () => void this.confirm(),
          cancel: () => this.cancel(),
        })
      : undefined;
    if (this.toolbar) this.context.surface.stage.addChild(this.toolbar);
    this.follow();
  }

  /** Puts the box in the middle of the picture, as large as the ratio allows. */
  mountedCrop(ratio = 'free'): void {
    const picture = this.pictureBox;
    const size = cropSize(ratio, picture);
    if (!size) return;
    const x = picture.x + (picture.width - size.width) / 2;
    const y = picture.y + (picture.height - size.height) / 2;
    this.drawCutterArea(size, { x, y }, ratio !== 'free');
    this.onToggle(true);
  }

  /** Called when the box, or the view below it, has moved. */
  follow(): void {
    if (this.toolbar && this.isShown)
      placeCropToolbar(this.toolbar, this.stageBounds, this.config.groupConfig);
  }

  actived(): void {
    if (this.config.showDefaultArea) this.drawCutterArea(this.pictureBox);
  }

  updateAttr({ showToolBar = true, defaultArea }: ImageToolAttributes): void {
    this.showToolBar = showToolBar;
    if (!defaultArea) return;
    const toLayer = matrixIn(this.host.picture, this.layer);
    const corners = defaultArea.map(([x, y]) => applyMatrix(toLayer, { x, y }));
    const area = boundsToRect(pointsBounds(corners));
    this.drawCutterArea(area, area);
  }

  /** The corners of the crop box, in pixels of the picture. */
  getSelectorAreaByBitmap(): [[number, number], [number, number]] | undefined {
    if (!this.isShown) return undefined;
    const { minX, minY, maxX, maxY } = this.stageBounds;
    const from = this.host.toPicture({ x: minX, y: minY });
    const to = this.host.toPicture({ x: maxX, y: maxY });
    return [
      [from.x, from.y],
      [to.x, to.y],
    ];
  }

  // Applying or removing the box.

  confirm(): ClipCorners | Record<string, never> {
    const area = this.host.locking ? undefined : this.getSelectorAreaByBitmap();
    if (!area) return {};
    const { picture, processController } = this.host;
    const { width, height } = picture.surface;
    const [min, max] = area.map(([x, y]) => ({ x: onPicture(x, width), y: onPicture(y, height) })) as [
      Point,
      Point,
    ];
    // A box beside the picture crops nothing.
    if (min.x >= max.x || min.y >= max.y) {
      this.cancel();
      return {};
    }
    const corners = {
      minLocalPoint: min,
      rtLocalPoint: { x: max.x, y: min.y },
      maxLocalPoint: max,
      lbLocalPoint: { x: min.x, y: max.y },
    };
    // The remaining part stays at its place.
    const place = applyMatrix(matrixIn(picture, picture.parent!), {
      x: Math.floor(min.x),
      y: Math.floor(min.y),
    });
    processController.clip(corners);
    picture.position.copyFrom(place);
    this.host.paint();
    this.host.onRecord();
    this.cancel();
    return corners;
  }

  cancel(): void {
    this.abort();
    if (!this.box) return;
    this.dropBox();
    this.onToggle(false);
  }

  private dropBox(): void {
    const { box, toolbar } = this;
    this.box = undefined;
    this.toolbar = undefined;
    toolbar?.destroy({ children: true });
    if (box && !box.destroyed) box.destroy();
    this.context.selection.show([], []);
  }

  destroy(): void {
    this.dropBox();
    this.shade.destroy();
  }
}
