import { Container } from 'pixi.js';
import { EventEmitter } from '@/common/events';
import { createTaggedLogger } from '@/common/log';
import type { CanvasContext, HistoryGuest } from '../../core/canvas-context';
import type { PointerInput } from '../../core/pointer-input';
import { isBlank, releaseCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import { worldMatrix } from '../../displays/transforms';
import { applyMatrix, invertMatrix } from '../../geometry/matrix';
import { fitRectMatrix } from '../../geometry/sizes';
import type { Point, Rect, Size } from '../../geometry/types';
import { OperationStack } from '../../history/operation-stack';
import { ImageProcessToolName } from '../../vocab/tools';
import { showBackdrop } from './backdrop';
import { CutterTool } from './cutter-tool';
import { EraserTool } from './eraser-tool';
import type { ImageProcessTool, ImageToolAttributes, ImageToolHost, MountMode } from './image-process-tool';
import { MagicWandTool } from './magic-wand-tool';
import { ImageProcessController } from './pixel-processor';
import { createPixelStore, type PixelStore } from './pixel-store';
import { joinRects } from './pixel-tiles';
import { createResult } from './process-result';
import { WorkingPicture } from './working-picture';

const log = createTaggedLogger('[ ImageProcess ]');

export interface ImageProcessOptions extends ImageToolAttributes {
  /** The edited display: a picture of the design, or the photo of the machine's bed. */
  display: Display;
  /** A copy of the picture's pixels as they are shown. It belongs to the editor. */
  surface: HTMLCanvasElement;
  /** Paints the picture onto the surface. If given, the surface is still blank. */
  paint?(): Promise<void>;
  /** The display's box in the world. */
  finalPosition: Rect;
  isBackground?: boolean;
  /** Whether the display's project is still open. */
  isOpen?(): boolean;
  tool?: ImageProcessToolName;
  mountMode?: MountMode;
}

export interface ImageProcessRecord {
  curTool: ImageProcessToolName;
  /** The pixels, or whatever the host has returned when it stored them. */
  curImageData: unknown;
  curCanvasWidth: number;
  curCanvasHeight: number;
  curDisplayX: number;
  curDisplayY: number;
}

interface ImageProcessEvents {
  /** A crop box was shown or removed. */
  toggleViewportMove: [isShown: boolean];
  /** The crop tool starts on the screen. The view has to be prepared before the box is shown. */
  initZoom: [steps: { ratio?: string; showBox(): void }];
  /** The result is smaller than the original picture. */
  finalResultWithTrim: [size: Size];
}

/**
 * Edits one picture: crops it, erases parts and clears areas. It has an undo history of its own. At the end, the result
 * replaces the picture.
 */
export class ImageProcess extends EventEmitter<ImageProcessEvents> implements ImageToolHost, HistoryGuest {
  readonly operationStack = new OperationStack<ImageProcessRecord>();
  readonly appliedTool: Partial<Record<ImageProcessToolName, true>> = {};
  readonly picture: WorkingPicture;
  readonly processController: ImageProcessController;
  readonly cutter: CutterTool;
  /** Resolves when the picture is read. Until then the editor is locked. */
  readonly ready: Promise<void>;
  /** Contains an empty container, as an empty layer would be removed when a host deletes the crop box. */
  private readonly layer = new Container({ label: 'ImageProcess', children: [new Container()] });
  private readonly tools: Record<ImageProcessToolName, ImageProcessTool>;
  private readonly store: PixelStore;
  private readonly startSize: Size;
  private tool: ImageProcessTool;
  private isLocked = false;
  private isClosed = false;
  private readonly hideBackdrop: () => void;
  private isPointerDown = false;
  /** The area that was painted since the last step. */
  private painted: Rect | undefined;

  constructor(
    private readonly context: CanvasContext,
    readonly options: ImageProcessOptions,
  ) {
    super();
    const { surface, view } = context;
    const { width, height } = options.surface;
    this.startSize = { width, height };
    this.picture = new WorkingPicture(options.surface, () => surface.renderer);
    this.processController = new ImageProcessController({
      canvas: options.surface,
      ctx: this.picture.context,
    });
    this.store = createPixelStore(this.picture.context, context.config.imageProcessConfig);
    this.hideBackdrop = this.mountMode ? showBackdrop(context) : () => {};
    view.addChild(this.picture);
    if (this.mountMode === 'stage')
      surface.stage.addChildAt(this.layer, surface.stage.getChildIndex(view) + 1);
    else view.addChild(this.layer);
    this.updateCloneDisplayAttrs();

    this.cutter = new CutterTool(context, this, this.layer, (isShown) => this.toggleViewportMove(isShown));
    const eraser = new EraserTool(this, surface.stage);
    this.tools = { cutter: this.cutter, magicWand: new MagicWandTool(this), eraser };
    this.tool = this.tools[options.tool ?? ImageProcessToolName.magicWand];
    this.tool.updateAttr(options);
    surface.setCursor(this.tool.cursor);
    if (!options.paint) this.operationStack.initOperation = this.describe(this.store.first());
    this.ready = options.paint ? this.begin(options.paint) : Promise.resolve();
    surface.canvas?.addEventListener('webglcontextrestored', this.repaintIfBlank);
  }

  private async begin(paint: () => Promise<void>): Promise<void> {
    this.isLocked = true;
    // Not shown while it is blank, which would be sent to the graphics card for nothing.
    this.picture.renderable = false;
    try {
      await paint();
      const pixels = this.destroyed ? undefined : await this.store.firstInSlices();
      if (this.destroyed) return;
      this.operationStack.initOperation = this.describe(pixels);
      this.picture.renderable = true;
      this.picture.refresh();
    } finally {
      this.isLocked = false;
    }
  }

  /** True also if the whole canvas was destroyed. */
  get destroyed(): boolean {
    return this.isClosed || this.picture.destroyed;
  }

  get mountMode(): MountMode | undefined {
    return this.options.mountMode;
  }

  get toolScale(): number {
    return this.mountMode === 'stage' ? 1 : this.context.view.zoom;
  }

  get curToolName(): ImageProcessToolName {
    return this.tool.name;
  }

  get oldDisplay(): Display {
    return this.options.display;
  }

  enableDestroyOriginalDisplay(): boolean {
    return !this.options.isBackground;
  }

  /** True while a step is computed or stored. Nothing else can be done meanwhile. */
  get locking(): boolean {
    return this.isLocked;
  }

  toPicture(screen: Point): Point {
    return applyMatrix(invertMatrix(worldMatrix(this.picture)), screen);
  }

  /** The size of one pixel, in millimetres of the design. */
  private get pixelSize(): Point {
    const { width, height } = this.options.finalPosition;
    return { x: width / this.startSize.width, y: height / this.startSize.height };
  }

  /** Shows the picture in the middle of the work area, as large as possible and with the same ratio as in the design. */
  updateCloneDisplayAttrs(): void {
    const { worldWidth, worldHeight } = this.context.view;
    const world = { x: 0, y: 0, width: worldWidth, height: worldHeight };
    const { width, height } = this.startSize;
    // Rounded to remove errors that come from the picture's place.
    const stretch = Number((this.pixelSize.y / this.pixelSize.x).toPrecision(4));
    const { a, tx, ty } = fitRectMatrix({ x: 0, y: 0, width, height: height * stretch }, world);
    this.picture.scale.set(a, a * stretch);
    this.picture.position.set(tx, ty);
  }

  // Tools.

  updateTool(name: ImageProcessToolName, attributes?: ImageToolAttributes): void {
    log.log('tool update');
    this.tool.cancel?.();
    const next = this.tools[name];
    if (!next) return;
    if (next !== this.tool) {
      this.tool.unactived?.();
      this.tool = next;
      next.actived?.();
    }
    this.context.surface.setCursor(next.cursor);
    if (attributes) next.updateAttr(attributes);
    if (next === this.cutter) this.prepareCrop();
  }

  updateRadio(ratio?: string): void {
    this.tool.cancel?.();
    this.prepareCrop(ratio);
  }

  private prepareCrop(ratio?: string): void {
    if (this.mountMode === 'stage')
      this.emit('initZoom', { ratio, showBox: () => this.cutter.mountedCrop(ratio) });
    else if (ratio) this.cutter.mountedCrop(ratio);
  }

  cancel(): void {
    this.tool.cancel?.();
  }

  confirm(): unknown {
    return this.tool.confirm?.();
  }

  private toggleViewportMove(isShown: boolean): void {
    this.context.surface.setCursor(isShown ? 'move' : this.tool.cursor);
    this.emit('toggleViewportMove', isShown);
  }

  // Pointer input.

  onPointerDown(input: PointerInput): void {
    if (this.isLocked || input.button !== 0) return;
    this.isPointerDown = true;
    this.tool.start(input);
  }

  onPointerMove(input: PointerInput): void {
    this.tool.update(input);
  }

  onPointerUp(input: PointerInput): void {
    if (!this.isPointerDown) return;
    this.isPointerDown = false;
    this.tool.end(input);
  }

  onPointerCancel(): void {
    this.isPointerDown = false;
    this.tool.abort();
  }

  // Undo history.

  paint(area?: Rect): void {
    if (this.destroyed) return;
    const { width, height } = this.picture.surface;
    const whole = { x: 0, y: 0, width, height };
    this.painted = area ? joinRects(this.painted, area) : whole;
    this.picture.refresh(area);
  }

  onRecord(): void {
    if (this.isLocked || this.destroyed) return;
    const { painted } = this;
    this.painted = undefined;
    const record = this.describe(undefined);
    const saved = this.store.save(this.operationStack.top?.curImageData, painted);
    if (!(saved instanceof Promise)) this.push({ ...record, curImageData: saved });
    else void this.lockWhile(saved.then((curImageData) => this.push({ ...record, curImageData })));
  }

  private describe(curImageData: unknown): ImageProcessRecord {
    const { surface, x, y } = this.picture;
    return {
      curTool: this.curToolName,
      curImageData,
      curCanvasWidth: surface.width,
      curCanvasHeight: surface.height,
      curDisplayX: x,
      curDisplayY: y,
    };
  }

  private push(record: ImageProcessRecord): void {
    if (this.destroyed) return;
    this.appliedTool[record.curTool] = true;
    this.operationStack.push(record);
  }

  runAside(work: (isWanted: () => boolean) => Promise<boolean>): void {
    const done = work(() => !this.destroyed);
    void this.lockWhile(done).then((isPainted) => {
      if (!isPainted || this.destroyed) return;
      this.paint();
      this.onRecord();
    });
  }

  private async lockWhile<T>(work: Promise<T>): Promise<T | undefined> {
    this.isLocked = true;
    try {
      return await work;
    } catch (error) {
      log.error('A step failed:', error);
      return undefined;
    } finally {
      this.isLocked = false;
    }
  }

  get canUndo(): boolean {
    return this.operationStack.canUndo;
  }

  get canRedo(): boolean {
    return this.operationStack.canRedo;
  }

  /** Whether the displays include the crop box, which is moved like a selection. */
  owns(displayIds: ReadonlySet<string>): boolean {
    const box = this.cutter.selector;
    return !!box && displayIds.has(box.id);
  }

  undo(): void {
    this.step('undo');
  }

  redo(): void {
    this.step('redo');
  }

  private step(direction: 'undo' | 'redo'): void {
    if (this.isLocked) return;
    // Cancels a press first, as its unfinished result must not become a step.
    this.onPointerCancel();
    this.cutter.cancel();
    const shown = this.operationStack.top?.curImageData;
    this.operationStack[direction]();
    this.redraw(shown);
  }

  revert(): void {
    if (!this.painted) return;
    const { painted } = this;
    this.painted = undefined;
    this.redraw(this.operationStack.top?.curImageData, painted);
  }

  /** Paints the present state onto the surface, which shows another one. */
  redraw(shown?: unknown, painted?: Rect): void {
    const { top } = this.operationStack;
    if (!top || this.isLocked) return;
    const write = (draw: () => Rect | undefined) => {
      if (this.destroyed) return;
      const { picture } = this;
      const { surface } = picture;
      if (surface.width !== top.curCanvasWidth || surface.height !== top.curCanvasHeight) {
        surface.width = top.curCanvasWidth;
        surface.height = top.curCanvasHeight;
      }
      const written = draw();
      picture.position.set(top.curDisplayX, top.curDisplayY);
      picture.refresh(written);
    };
    const loaded = this.store.load(top.curImageData, { shown, painted });
    if (loaded instanceof Promise) void this.lockWhile(loaded.then(write));
    else write(loaded);
  }

  /** If a phone has emptied the surface, saving would delete the picture. The last step is kept beside it. */
  private readonly repaintIfBlank = () => {
    if (this.isLocked || this.destroyed || !isBlank(this.picture.surface)) return;
    this.onPointerCancel();
    this.redraw();
  };

  // Closing.

  /**
   * The user has only looked at the picture, so it stays as it is: a result would lie elsewhere if the picture has a
   * transparent margin, and no longer have effects that can be changed.
   */
  get isUntouched(): boolean {
    return !this.options.isBackground && !this.canUndo && !this.cutter.isShown;
  }

  /** The display that replaces the picture. Undefined if everything was erased. Fails if the picture can't be written. */
  async getResult(): Promise<Display | undefined> {
    this.onPointerCancel();
    this.repaintIfBlank();
    this.cutter.confirm();
    this.isLocked = true;
    try {
      const { width, height } = this.picture.surface;
      const { finalPosition, display, isBackground = false } = this.options;
      const scale = this.pixelSize;
      const result = await createResult(this.picture.context, {
        display,
        isBackground,
        scale,
        at: finalPosition,
      });
      if (!result) return undefined;
      const { width: newWidth, height: newHeight } = result.getLocalBounds();
      if (Math.abs(newWidth - width) > 1 || Math.abs(newHeight - height) > 1) {
        this.emit('finalResultWithTrim', { width: newWidth * scale.x, height: newHeight * scale.y });
      }
      return result;
    } finally {
      this.isLocked = false;
    }
  }

  destroyAll(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.context.surface.canvas?.removeEventListener('webglcontextrestored', this.repaintIfBlank);
    this.removeAllListeners();
    this.hideBackdrop();
    for (const tool of Object.values(this.tools)) tool.destroy?.();
    this.picture.destroy();
    // Released at once. Otherwise editing several photos would use up the memory that a phone allows for canvases.
    releaseCanvas(this.picture.surface);
    this.layer.destroy({ children: true });
    this.operationStack.removeAllListeners();
    this.operationStack.clear();
    this.operationStack.initOperation = undefined;
  }
}
