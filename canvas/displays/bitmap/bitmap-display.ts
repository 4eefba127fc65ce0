import { Bounds, type Container, type DestroyOptions, Rectangle, type Sprite } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { copyData } from '@/common/plain-data';
import { isRecord, type PlainRecord } from '@/common/records';
import { applyMatrix, invertMatrix, matrixOf, scaling } from '../../geometry/matrix';
import { PathData } from '../../geometry/path-data';
import { addRectToBounds, emptyBounds, isNonEmptyRect } from '../../geometry/rects';
import { traceAlpha } from '../../geometry/trace';
import type { Bounds as Box, Matrix, Point, Rect, Size } from '../../geometry/types';
import { whenPathKitStarts } from '../../kit/path-kit';
import { defaultDisplayStyle } from '../../vocab/defaults';
import type { DisplayPatch } from '../../vocab/display-json';
import type { DisplayStyle } from '../../vocab/display-style';
import { DisplayType, ViewType } from '../../vocab/display-types';
import { DisplayEvent } from '../../vocab/events';
import { Display } from '../display';
import { registerDisplay } from '../factory';
import { globalManager } from '../global-manager';
import { RectDisplay } from '../rect-display';
import type { SvgShape } from '../svg-shape';
import { matrixIn, setTransformFromMatrix, worldMatrix } from '../transforms';
import { placeClone } from './bitmap-clone';
import { getMaskedImage } from './bitmap-image';
import { applyMaskJSON, getMaskedBounds, type Maskable, maskedPath, type Outlined } from './bitmap-mask';
import { BitmapOutline } from './bitmap-outline';
import { BitmapPicture } from './bitmap-picture';
import { type BitmapPatch, type BitmapRecord, bitmapFields, statedSize } from './bitmap-record';
import type { EngravingTarget } from './effects/auto-strength';
import {
  type ImageAttributes,
  imageOperations,
  neutralImageAttributes,
  pickValidChangedProcessAttrs,
  resolveUpdateProcessTypes,
  strengthOfGamma,
} from './image-attributes';
import { imageSize, type Picture, toStoredPicture } from './image-conversion';
import { ImageSource } from './image-source';
import { loadStoredImage } from './load-image';
import { preparePicture } from './picture-texture';

const log = createTaggedLogger('[bitmap]');

/** Speckles with an area up to this are left out of the outline. */
const SPECKLE = 50;

/** A picture. Its own coordinates are the pixels of the original, even if fewer of them are stored. */
export class BitmapDisplay extends Display implements ImageAttributes, Maskable {
  override type: string = DisplayType.BITMAP;
  override isFill = true;
  override displayStyle: DisplayStyle = {
    fill: { ...defaultDisplayStyle.fill },
    stroke: { ...defaultDisplayStyle.stroke, visible: false },
  };
  declare grayValue: ImageAttributes['grayValue'];
  declare sharpness: number;
  declare brightness: number;
  declare contrast: number;
  declare saturation: number;
  declare temperature: number;
  declare tone: number;
  declare colorInverted: boolean;
  declare isGray: boolean;
  declare autoStrength: number;
  declare filterList: string[];
  declare filterAttrsMap: ImageAttributes['filterAttrsMap'];
  declare currentUrl: string;
  originBase64 = '';
  originAutoAdjust: number | null = null;
  modifyData: PlainRecord = {};
  extraChannels?: unknown;
  /**
   * Raised with every visible change, so that others can tell whether what they have made from the picture is out of date.
   */
  graphicsUpdateId = -1;
  /** Set when the picture couldn't be read: the display keeps its place and its record. */
  isPictureMissing = false;
  /** Resolves when the picture is loaded, or known to be missing. */
  ready: Promise<void> = Promise.resolve();
  maskObject?: Outlined;

  private readonly picture = new BitmapPicture(
    () => this.size,
    (gamma) => this.keepGamma(gamma),
  );
  private size: Size = { width: 0, height: 0 };
  /** Set while a picture of unknown size is loading: the size at which it will be shown, or 0 x 0 for its own size. */
  private loadingSize?: Size;
  private readonly box = new Bounds(0, 0, 0, 0);
  private readonly outline = new BitmapOutline(this);
  private isOutlineOld = true;
  private hoverFrame?: RectDisplay;
  private unmaskedFill?: DisplayPatch;
  private maskedBox?: Rect;
  private stopWaiting?: () => void;

  /**
   * `written` is the picture as a data URL and `small` its small copy. If a caller already has them, they aren't made again.
   */
  constructor(
    source: string | HTMLImageElement | HTMLCanvasElement = '',
    record: DisplayPatch = {},
    written?: string,
    small?: Picture,
  ) {
    super();
    Object.assign(this, neutralImageAttributes());
    this.eventMode = 'static';
    this.interactiveChildren = false;
    this.addChild(this.picture.sprite, this.outline);
    const { isGray, grayValue } = record as BitmapPatch;
    const hasRange = Array.isArray(grayValue) && (grayValue[0] !== 0 || grayValue[1] !== 255);
    const own = isGray === undefined && hasRange ? { ...record, isGray: true } : record;
    if (typeof source === 'string') {
      this.parseJSON({ ...own, base64: source });
    } else {
      const { picture, base64 } = written
        ? { picture: source, base64: written }
        : toStoredPicture(source, { format: String(record.format ?? '') });
      this.originBase64 = base64;
      this.showPicture(picture, statedSize(own as BitmapPatch) ?? imageSize(source), { small });
      this.parseJSON({ ...own, base64: this.originBase64 });
    }
    this.type = DisplayType.BITMAP;
  }

  override parseJSON(record: DisplayPatch): void {
    const { base64, isFill, viewType, extraChannels, modifyData, originAutoAdjust, mask } =
      record as BitmapPatch;
    super.parseJSON(record);
    // Records without pictures have an empty `base64`.
    const isNewPicture = !!base64 && base64 !== this.originBase64;
    if (isNewPicture) this.loadPicture(base64, record as BitmapPatch);
    else if (base64) this.resize(statedSize(record as BitmapPatch) ?? this.size);
    this.isFill = isFill ?? this.isFill;
    this.config = { ...this.config, viewType: viewType ?? this.config.viewType };
    if (extraChannels !== undefined) this.extraChannels = copyData(extraChannels);
    if (isRecord(modifyData)) this.modifyData = copyData(modifyData);
    if (originAutoAdjust !== undefined) this.originAutoAdjust = originAutoAdjust;
    this.setImageAttrs(record, isNewPicture || record.forceUpdate === true);
    this.importMaskJSON(mask);
    this.refreshOutline();
  }

  override toJSON(relativeContainer: Container, { texture = false } = {}): BitmapRecord {
    const record = super.toJSON(relativeContainer);
    const fields = { ...bitmapFields(this, record.scale), ...(texture && this.loadingFields(record.scale)) };
    return Object.assign(record, fields, {
      base64: texture ? this.originBase64 : '',
      mask: this.exportMaskJSON(),
    });
  }

  /**
   * Fields of a record that is made while the picture is loading. Without them it would get the size of the picture before.
   */
  private loadingFields({ x, y }: Point) {
    if (!this.loadingSize) return undefined;
    const { width, height } = this.loadingSize;
    return { width, height, originWidth: width / x, originHeight: height / y };
  }

  // The picture.

  private loadPicture(address: string, record: BitmapPatch): void {
    this.originBase64 = address;
    const { width, height } = record;
    const size = statedSize(record);
    const scaleTo = !record.scale && width && height ? { width, height } : undefined;
    this.loadingSize = size ? undefined : (scaleTo ?? { width: 0, height: 0 });
    if (size) this.resize(size, scaleTo);
    this.ready = loadStoredImage(address)
      .then(async (image) => {
        const { picture, small } = await preparePicture(image);
        // Another picture has replaced this one meanwhile.
        if (this.destroyed || this.originBase64 !== address) return;
        // `picture` may have fewer pixels than `image`, so the original's size is given.
        this.showPicture(picture, size ?? imageSize(image), { scaleTo, small });
      })
      .catch((error) => {
        if (this.destroyed || this.originBase64 !== address) return;
        this.isPictureMissing = true;
        this.loadingSize = undefined;
        log.warn('A picture could not be read:', this.id, error);
      });
  }

  private showPicture(
    image: Picture,
    size: Size = imageSize(image),
    { scaleTo, small }: { scaleTo?: Size; small?: Picture } = {},
  ): void {
    this.isPictureMissing = false;
    this.loadingSize = undefined;
    this.resize(size, scaleTo);
    this.picture.set(image, small);
    this.announcePixels();
    this.emit(DisplayEvent.TEXTURE_UPDATED, this);
  }

  /** When the number of pixels changes, the mask is scaled, so that it still cuts out the same part. */
  private resize(size: Size, scaleTo?: Size): void {
    const { size: old, maskObject } = this;
    this.size = { width: size.width, height: size.height };
    if (scaleTo) this.scale.set(scaleTo.width / size.width, scaleTo.height / size.height);
    if (maskObject && old.width && (old.width !== size.width || old.height !== size.height)) {
      maskObject.updateLocalTransform();
      const toNewSize = scaling(size.width / old.width, size.height / old.height);
      setTransformFromMatrix(maskObject, matrixOf(maskObject.localTransform, toNewSize));
    }
    this.box.set(0, 0, size.width, size.height);
    this.boundsArea = new Rectangle(0, 0, size.width, size.height);
    this.picture.resize();
    this.maskedBox = undefined;
  }

  private announcePixels(): void {
    this.graphicsUpdateId++;
    this.isOutlineOld = true;
    this.refreshOutline();
  }

  /** The pixels without any effect. */
  get originTextureData(): ImageData {
    return this.picture.pixels;
  }

  /** How many stored pixels there are for each pixel of the original, along both sides. */
  get resourceScale(): Point {
    const { width, height } = this.picture.storedSize;
    return { x: width / this.size.width || 1, y: height / this.size.height || 1 };
  }

  /** The picture as it was loaded. Copies use it, so that they needn't load it again. */
  get storedPicture(): Picture | undefined {
    return this.picture.source;
  }

  /** The picture as it is shown, with all effects. Undefined until it is loaded. */
  getTextureImageSource(): Picture | undefined {
    return this.picture.current;
  }

  /** Restores the picture if a phone has emptied its canvases. */
  repaintIfBlank(): void {
    const { width: originWidth, height: originHeight } = this.size;
    if (this.picture.isSourceBlank) this.loadPicture(this.originBase64, { originWidth, originHeight });
    else this.picture.repaintIfBlank();
  }

  /** The effects have only reached a small copy. This is good enough for the screen, but not for a job. */
  get isCoarse(): boolean {
    return this.picture.isCoarse;
  }

  // Adjustments and effects.

  setImageAttrs(record: PlainRecord, force = false): void {
    const changes = pickValidChangedProcessAttrs(record, this);
    const types = resolveUpdateProcessTypes(changes, this);
    Object.assign(this, changes);
    if (force || types.has('filter')) this.picture.showDots(this.filterList.includes('dot'));
    if (force || types.has('imageData')) {
      const { autoImageAdjust } = globalManager.config as { autoImageAdjust?: EngravingTarget };
      this.picture.apply(imageOperations(this, autoImageAdjust));
    }
    if (force || types.size > 0) this.graphicsUpdateId++;
  }

  /** Keeps the strength that was chosen automatically at first. The user starts from it. */
  private keepGamma(gamma: number): void {
    if (this.originAutoAdjust !== null) return;
    this.originAutoAdjust = strengthOfGamma(gamma);
    this.autoStrength = this.originAutoAdjust;
  }

  // The mask.

  /** Shows only the part inside of the mask, or everything again. */
  showThrough(mask: Outlined | undefined): void {
    const { maskObject, unmaskedFill, viewType } = this;
    if (mask !== maskObject) {
      if (maskObject && unmaskedFill) maskObject.parseJSON({ ...unmaskedFill, viewType } as DisplayPatch);
      this.unmaskedFill = mask && { isFill: mask.isFill, enableFill: mask.enableFill };
    }
    // In the print view the mask would cut only where it is painted, such as along a thin line.
    mask?.parseJSON({ isFill: true, enableFill: true, viewType: ViewType.LASER } as DisplayPatch);
    this.maskObject = mask;
    this.picture.sprite.mask = mask ?? null;
    this.maskedBox = undefined;
    this.announcePixels();
  }

  importMaskJSON(record: DisplayPatch | null | undefined): void {
    applyMaskJSON(this, record);
  }

  exportMaskJSON(): BitmapRecord['mask'] {
    return this.maskObject ? { ...this.maskObject.toJSON(this), ...this.unmaskedFill } : null;
  }

  /** The box of the part that the mask leaves visible. */
  getMaskedLocalBounds(): Rect {
    if (!this.maskObject) return this.box.rectangle;
    try {
      this.maskedBox ??= getMaskedBounds(this);
      return this.maskedBox;
    } catch {
      // The path kit isn't loaded yet.
      return this.box.rectangle;
    }
  }

  getTransformerBounds(): { localBounds: Rect; transform: Matrix } {
    const localBounds = this.getMaskedLocalBounds();
    const { maskObject } = this;
    return maskObject && !isNonEmptyRect(localBounds)
      ? { localBounds: maskObject.getLocalBounds(), transform: worldMatrix(maskObject) }
      : { localBounds, transform: worldMatrix(this) };
  }

  // Position and hits.

  override getLocalBounds(): Bounds {
    return this.box;
  }

  /** A picture that is still loading, or can't be read, is kept in the design. */
  override isVaild(): boolean {
    return !this.destroyed && this.isValid;
  }

  getRealBounds(bounds: Box = emptyBounds()): Box {
    const { localBounds, transform } = this.getTransformerBounds();
    return addRectToBounds(bounds, localBounds, transform);
  }

  containsPoint({ x, y }: Point): boolean {
    const box = this.getMaskedLocalBounds();
    return x >= box.x && y >= box.y && x < box.x + box.width && y < box.y + box.height;
  }

  /** Whether the point is on a visible part: inside of the mask, and not transparent. */
  override containsPointExact(point: Point): boolean {
    if (!this.containsPoint(point)) return false;
    const { maskObject, picture } = this;
    const inMask = maskObject && applyMatrix(invertMatrix(matrixIn(maskObject, this)), point);
    if (inMask && !maskObject.containsPointExact(inMask)) return false;
    return picture.isEmpty || picture.isOpaqueAt(point.x / this.size.width, point.y / this.size.height);
  }

  /** A press goes through what is transparent, to what lies below. */
  hitTest(point: Point): boolean {
    return this.containsPointExact(point);
  }

  override hasVisiblePaintArea(): boolean {
    return true;
  }

  // The outline in the print view.

  /** Traces the outline only when it is needed: most pictures have neither fill nor stroke. */
  private refreshOutline(): void {
    const { outline, picture } = this;
    outline.visible = this.isFillStyleVisible() || this.isStrokeStyleVisible();
    if (!outline.visible || picture.isEmpty) return;
    outline.follow();
    if (!this.isOutlineOld) {
      outline.reDraw();
      return;
    }
    try {
      outline.show(this.getOutlinePathData());
      this.isOutlineOld = false;
    } catch (error) {
      // With a mask, the outline needs the path kit, which isn't loaded yet. The picture is shown anyway.
      log.warn('A picture has no outline yet:', this.id, error);
      this.stopWaiting ??= whenPathKitStarts(() => this.refreshOutline());
    }
  }

  /** The outline around the opaque parts, as they are shown. */
  getOutlinePathData(): PathData {
    const { width, height } = this.picture.smallPixels;
    const traced = traceAlpha(this.picture.smallPixels, { turdsize: SPECKLE });
    return maskedPath(traced.transform(scaling(this.size.width / width, this.size.height / height)), this);
  }

  /** The picture as it is shown. It is encoded only when the SVG is written, unless it is unchanged. */
  getSVGShape(): SvgShape {
    const { x, y, width, height } = this.getMaskedLocalBounds();
    const isChanged = this.maskObject || this.picture.isChanged;
    const source = new ImageSource(isChanged ? () => getMaskedImage(this) : this.originBase64);
    return { tag: 'image', attrs: { x, y, width, height, 'xlink:href': source } };
  }

  /** Fits the picture into the box of an SVG image, once it is loaded. */
  async embedImage(element: SVGImageElement): Promise<void> {
    const side = (name: string) => Number.parseFloat(element.getAttribute(name) ?? '');
    const width = side('width') || side('height') || 0;
    const height = side('height') || side('width') || 0;
    this.position.set(side('x') || 0, side('y') || 0);
    await this.ready;
    if (this.size.width > 0) this.scale.set(Math.min(width / this.size.width, height / this.size.height));
  }

  toPathData(): PathData {
    const path = new PathData();
    path.rect(0, 0, this.size.width, this.size.height);
    return path;
  }

  /** A copy in full resolution, for tools that work on its pixels. The caller destroys it. */
  cloneWithoutCompress(
    container: Container = this.parent ?? this,
    options: { withMask?: boolean } = {},
  ): Sprite {
    return placeClone(this.picture.createSprite(), this, container, options);
  }

  override getStrokeBounds(): Rectangle {
    const { minX, minY, maxX, maxY } = this.getRealBounds();
    const box = new Rectangle(minX, minY, maxX - minX, maxY - minY);
    return this.outline.visible ? box.enlarge(this.outline.getStrokeBounds()) : box;
  }

  override refineCurves(): void {
    this.maskObject?.refineCurves();
    this.outline.refineCurves();
  }

  // Life cycle.

  highlightBound(): void {
    this.reset();
    const { x, y, width, height } = this.getMaskedLocalBounds();
    this.hoverFrame = this.addChild(new RectDisplay({ x, y, width, height, viewType: ViewType.LASER }));
    this.hoverFrame.measurable = false;
    this.hoverFrame.config.hoverColor = this.config.hoverColor;
    this.hoverFrame.highlightBound();
  }

  reset(): void {
    this.hoverFrame?.destroy();
    this.hoverFrame = undefined;
  }

  transformUpdate(): void {}

  transformCommit(): void {
    this.refreshOutline();
    this.emit(DisplayEvent.ATTRS_CHANGED, 'matrix');
  }

  /** Before the picture is rendered off screen, it has to be loaded, with all its effects. */
  override async asyncRenderComputeTask(): Promise<void> {
    await this.ready;
    // A job may be made before the graphics context is back.
    this.repaintIfBlank();
    await this.ready;
    await this.picture.settled();
  }

  override destroy(options?: DestroyOptions): void {
    if (this.destroyed) return;
    this.stopWaiting?.();
    this.picture.destroy();
    for (const part of [this.outline, this.maskObject, this.hoverFrame]) part?.destroy();
    super.destroy(options);
  }
}

registerDisplay(
  DisplayType.BITMAP,
  (record) => new BitmapDisplay(record?.base64 as string | undefined, record),
);
