/*
 * Links three things that must agree while cropping: the box, the picture below it and the view's
 * zoom. Setting up measures the centre, the starting zoom and the scale to millimetres, and the
 * later handlers rely on these. Drags shift the picture itself, while zooming changes the view;
 * after either, the picture is put back over the box. Rectangles here are in screen coordinates,
 * and the handlers do nothing unless cropping is on and the box is shown.
 */
import type { CanvasContext } from '../../core/canvas-context';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import type { ChannelMessage } from '../../core/channels';
import type { PointerInput } from '../../core/pointer-input';
import { worldMatrix } from '../../displays/transforms';
import { applyMatrix, invertMatrix } from '../../geometry/matrix';
import { boundsToRect, transformRectBounds } from '../../geometry/rects';
import type { Point, Rect, Size } from '../../geometry/types';
import { ViewportAlignMode } from '../../vocab/layout';
import { cornerToSnap, coverFactor, type FrameCorner, keepInFrame, snappedTo } from './crop-frame';
import { cropSize } from './crop-sizes';
import type { ImageProcess } from './image-process';

const NOTHING: Size = { width: 0, height: 0 };

/**
 * Keeps the crop box in the middle of the screen. The picture moves and zooms below it and always fills it. The host is told
 * how large the result will be in the design.
 */
export class ImageProcessPlugin implements CanvasPlugin {
  readonly name = 'ImageProcessPlugin';
  readonly type = 'build-in';
  isStickEnlarge = false;
  isSyncScale = false;
  private isCropping = false;
  private dragged?: Point;
  private corner?: FrameCorner;
  /**
   * While true, move and scale events of the view are ignored. It is set during zooms made here
   * and while the surface changes its size.
   */
  private isSettling = false;
  /**
   * The view's zoom at the start of cropping or after a turn. Fitting the box doesn't zoom out
   * below it.
   */
  private initScaled = 0;
  /** The middle of the box, on the screen. */
  private center: Point = { x: 0, y: 0 };
  private maxSize = NOTHING;
  /** How many millimetres of the design one unit of the box has. */
  private ratio = { x: 1, y: 1 };
  /**
   * The box's size on the screen after the last finished change, which zoomToBox tries to give
   * back.
   */
  private lastSize = NOTHING;
  /** The part of the picture inside of the box, remembered while the phone is turned. */
  private kept?: Rect;

  constructor(
    private readonly context: CanvasContext,
    private readonly imageProcess: ImageProcess,
  ) {
    imageProcess.on('toggleViewportMove', (isShown) => this.toggle(isShown));
    imageProcess.on('initZoom', ({ ratio, showBox }) => this.setUp(ratio, showBox));
    imageProcess.on('finalResultWithTrim', (size) => this.tellSize(size));
  }

  private get frame(): Rect {
    return boundsToRect(this.imageProcess.cutter.stageBounds);
  }

  private get pictureRect(): Rect {
    const { picture } = this.imageProcess;
    const { width, height } = picture.surface;
    // The world matrix includes the view's zoom, so this must be read again after a zoom or a
    // move.
    return transformRectBounds({ x: 0, y: 0, width, height }, worldMatrix(picture));
  }

  private get isActive(): boolean {
    return this.isCropping && this.imageProcess.cutter.isShown;
  }

  private toggle(isShown: boolean): void {
    // With another mount mode isCropping stays false, which switches off the handlers below.
    if (this.imageProcess.mountMode !== 'stage') return;
    this.isCropping = isShown;
    if (isShown) this.limitBox();
    else this.context.selection.transformer.setLimitSize(0, 0);
  }

  private setUp(ratio = 'free', showBox: () => void): void {
    const { view } = this.context;
    view.align(ViewportAlignMode.CENTER);
    // The view is aligned first and the box measured afterwards, as the centre and the scale below
    // are taken from its final place.
    showBox();
    if (!this.imageProcess.cutter.isShown) return;
    const { x, y, width, height } = this.frame;
    this.center = { x: x + width / 2, y: y + height / 2 };
    this.initScaled = view.zoom;
    this.maxSize = cropSize(ratio, this.imageProcess.options.finalPosition) ?? NOTHING;
    // The first box stands for the full size. If it is 300 wide at zoom 1.5, it spans 200 units;
    // for 100 mm, one unit is 0.5 mm.
    this.ratio = {
      x: (this.maxSize.width * view.zoom) / width,
      y: (this.maxSize.height * view.zoom) / height,
    };
    this.lastSize = { width, height };
    this.followBox();
    this.tellSize(this.maxSize);
    this.tellMinZoom(view.zoom);
  }

  // Messages to the host.

  private tellSize(data: Size): void {
    this.context.events.emit('TRANSFORMER_SIZE_CHANGED', { data });
  }

  private tellBoxSize(): void {
    const { width, height } = this.frame;
    const { zoom } = this.context.view;
    // Dividing by the zoom gives units of the view. With 0.5 mm per unit, a box 150 wide at zoom
    // 1.5 is 100 units, so 50 mm.
    this.tellSize({ width: (width / zoom) * this.ratio.x, height: (height / zoom) * this.ratio.y });
  }

  private tellMinZoom(scaled: number): void {
    this.context.events.emit('SET_MIN_SCALED', { data: { scaled } });
  }

  private limitBox(): void {
    const { width, height } = this.pictureRect;
    this.context.selection.transformer.setLimitSize(width, height);
  }

  /** Lets the wheel zoom about the middle of the box. */
  private followBox(): void {
    const { x, y, width, height } = this.frame;
    this.context.view.toWheelMode(false, true, true, { x: x + width / 2, y: y + height / 2 });
  }

  // The picture below the box.

  private movePicture({ x, y }: Point): void {
    const { picture } = this.imageProcess;
    const { x: fromX, y: fromY } = this.pictureRect;
    if (x === fromX && y === fromY) return;
    // The target is a screen position of the picture's bounding corner, but the picture's position
    // is in its parent's coordinates and may belong to another point, for instance if it is
    // rotated. So both corners are converted and their difference is added. With a parent scaled
    // by 2, 20 on the screen becomes 10.
    const toParent = invertMatrix(worldMatrix(picture.parent));
    const from = applyMatrix(toParent, { x: fromX, y: fromY });
    const to = applyMatrix(toParent, { x, y });
    picture.position.set(picture.x + to.x - from.x, picture.y + to.y - from.y);
  }

  private keepPicture({ x: dx, y: dy }: Point = { x: 0, y: 0 }): void {
    const { x, y, width, height } = this.pictureRect;
    // The shifted rectangle is a wish. What is applied is the place that keepInFrame returns for
    // it, and without arguments this just corrects the present place.
    this.movePicture(keepInFrame({ x: x + dx, y: y + dy, width, height }, this.frame));
  }

  onViewportPointerDown({ screen, pointerType, button }: PointerInput): void {
    const { transformer } = this.context.selection;
    const isHandle = !!transformer.handleAt({ screen, pointerType });
    // A press on a handle resizes the box, so it must not drag the picture as well.
    this.dragged = this.isActive && !isHandle && button === 0 ? screen : undefined;
  }

  onViewportPointerMove({ screen }: PointerInput): void {
    const { dragged } = this;
    if (!dragged || !this.isActive) return;
    // Measures from the previous move, not from the press. After the picture has stopped at an
    // edge, it follows at once when the pointer turns back.
    this.dragged = screen;
    this.keepPicture({ x: screen.x - dragged.x, y: screen.y - dragged.y });
  }

  onViewportPointerUp(): void {
    this.dragged = undefined;
  }

  onViewportPointerupoutside(): void {
    this.dragged = undefined;
  }

  onViewportPointerCancel(): void {
    this.dragged = undefined;
  }

  onViewportMove(): void {
    if (!this.isActive || this.isSettling) return;
    this.keepPicture();
    this.context.selection.transformer.updateGroupBounds();
  }

  onViewportScale(): void {
    if (!this.isActive || this.isSettling) return;
    const { selection, view } = this.context;
    const missing = coverFactor(this.pictureRect, this.frame);
    // From 1 on, the picture has no room left around the box. At zoom 0.8 a factor of 1.25 brings
    // the view back to 1, which is then told to the host as the minimum.
    if (missing >= 1) {
      this.corner = undefined;
      this.settle(() => view.zoomAt(view.zoom * missing, this.center));
      this.keepPicture();
      this.tellMinZoom(view.zoom);
    } else if (this.isStickEnlarge) this.corner ??= cornerToSnap(this.pictureRect, this.frame);
    selection.transformer.updateGroupBounds();
    this.limitBox();
    this.tellBoxSize();
  }

  onViewportScaleEnd(): void {
    if (!this.isActive) return;
    // The corner is worked out afresh from the final position; the remembered one just tells
    // whether to snap.
    const corner = this.corner && cornerToSnap(this.pictureRect, this.frame);
    this.corner = undefined;
    if (corner) this.movePicture(snappedTo(corner, this.pictureRect, this.frame));
    this.keepPicture();
    this.followBox();
  }

  /** Ignores the events of a zoom that is made here, which would cause another one. */
  private settle(work: () => void): void {
    this.isSettling = true;
    try {
      work();
    } finally {
      // Reset even if the work throws, or later zooms and moves would stay ignored.
      this.isSettling = false;
    }
  }

  // Turning the phone.

  beforeFollowingSurface(): void {
    if (!this.isActive) return;
    // A drag of the box can't continue, as its starting point is no longer valid.
    this.context.modes.cancelPress();
    const [[x, y], [right, bottom]] = this.imageProcess.cutter.getSelectorAreaByBitmap()!;
    // Pixels of the picture don't depend on the screen, so the area is still valid after the turn.
    this.kept = { x, y, width: right - x, height: bottom - y };
    // Stays set until afterFollowingSurface, so that the resizing in between can't shift the
    // picture.
    this.isSettling = true;
  }

  /** Restores the box after the phone was turned. Otherwise it would lie over another part of the picture. */
  afterFollowingSurface(): void {
    const { context, imageProcess, kept } = this;
    if (!kept) return;
    this.kept = undefined;
    const { view } = context;
    view.align(ViewportAlignMode.CENTER);
    this.isSettling = false;
    const { worldWidth, worldHeight, zoom } = view;
    this.center = view.toScreen({ x: worldWidth / 2, y: worldHeight / 2 });
    this.initScaled = zoom;
    // The size to fit is now the whole work area on the new screen, as the old box size belonged
    // to the old one.
    this.lastSize = { width: worldWidth * zoom, height: worldHeight * zoom };
    // Brings the remembered pixels back to the screen through the picture's new matrix, so this
    // must follow the alignment.
    imageProcess.cutter.resize(transformRectBounds(kept, worldMatrix(imageProcess.picture)));
    this.zoomToBox();
    this.onTransformerCommit();
  }

  // Changes of the box.

  onTransformerChange(): void {
    this.imageProcess.cutter.follow();
    if (this.isActive) this.tellBoxSize();
  }

  onTransformerCommit(): void {
    if (!this.isActive) return;
    // Must run before lastSize is overwritten below, as it zooms towards the previous size.
    if (this.isSyncScale) this.zoomToBox();
    this.keepPicture();
    const { width, height } = this.frame;
    this.lastSize = { width, height };
    // The factor is below 1 if the picture has room to spare: at zoom 2 and factor 0.5 the minimum
    // is 1.
    this.tellMinZoom(this.context.view.zoom * coverFactor(this.pictureRect, this.frame));
    this.limitBox();
  }

  /** Zooms the view so that the box gets the size back that it had on the screen. */
  private zoomToBox(): void {
    const { selection, view } = this.context;
    const { x, y, width, height } = this.frame;
    // The smaller factor keeps the box within its former size. If it was 300 by 200 and is now 150
    // by 150, the factors are 2 and 1.33, so at zoom 1 the wanted zoom is 1.33 and the box becomes
    // 200 by 200.
    const wanted = view.zoom * Math.min(this.lastSize.width / width, this.lastSize.height / height);
    const before = view.zoom;
    const from = { x: x + width / 2, y: y + height / 2 };
    this.settle(() => {
      view.zoomAt(Math.max(this.initScaled, wanted), from);
      // Zooming about the box's middle leaves that point in place, so the pan can then carry it to
      // the centre by a plain difference.
      view.panBy(this.center.x - from.x, this.center.y - from.y);
    });
    // Taken from the zoom really reached, which can differ from the wanted one, so that box and
    // picture grow alike.
    const factor = view.zoom / before;
    const size = { width: width * factor, height: height * factor };
    const place = { x: this.center.x - size.width / 2, y: this.center.y - size.height / 2 };
    this.imageProcess.cutter.resize({ ...place, ...size });
    selection.transformer.updateGroupBounds();
    this.followBox();
  }

  onMessage({ eventName, data }: ChannelMessage): void {
    if (!this.isActive) return;
    if (eventName === 'TRANSFORMER_CHANGE_SIZE') this.setBoxSize(data as Size);
    if (eventName === 'ZOOM_CHANGE') {
      // The wheel has to be given the box's middle again before the picture is put back over the
      // box.
      this.followBox();
      this.keepPicture();
    }
  }

  /** Takes the size from the host, in millimetres of the design. */
  private setBoxSize({ width, height }: Size): void {
    const { transformer } = this.context.selection;
    // Limits the millimetres first and then converts them to units. With a maximum of 100 and 0.5
    // mm per unit, 80 gives 160 units and 120 gives 200.
    const size = (value: number, max: number, ratio: number) => Math.min(value, max) / ratio;
    transformer.updateGroupSize(
      size(width, this.maxSize.width, this.ratio.x),
      size(height, this.maxSize.height, this.ratio.y),
    );
    // A typed size takes the same path as a finished drag, so the picture, the minimum zoom and
    // the limits are adjusted too.
    this.onTransformerCommit();
  }

  destroy(): void {
    // Turns the handlers off first, then gives the transformer and the wheel back without the crop
    // settings.
    this.isCropping = false;
    this.context.selection.transformer.setLimitSize(0, 0);
    this.context.view.toWheelMode();
  }
}
