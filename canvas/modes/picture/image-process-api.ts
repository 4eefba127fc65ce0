import { createTaggedLogger } from '@/common/log';
import type { CanvasContext } from '../../core/canvas-context';
import { followProject } from '../../core/follow-project';
import { removeDisplays } from '../../core/remove-displays';
import { loadStoredImage } from '../../displays/bitmap/load-image';
import { releaseCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import { getDisplaysBounds } from '../../displays/display-bounds';
import { boundsToRect } from '../../geometry/rects';
import type { Rect } from '../../geometry/types';
import type { DisplayJSON } from '../../vocab/display-json';
import { type ImageProcessToolName, SubEditMode } from '../../vocab/tools';
import { CentredView } from './centred-view';
import { hideDesign } from './hide-design';
import { ImageProcess, type ImageProcessOptions } from './image-process';
import { ImageProcessMode } from './image-process-mode';
import type { ImageToolAttributes, MountMode } from './image-process-tool';
import { cloneImageProcessDisplay, type WorkingCopy } from './working-copy';

const log = createTaggedLogger('[ ImageProcess ]');

interface Lifecycle {
  onOpen?(): void;
  onSave?(): void;
  onClose?(): void;
}

export interface SaveResult {
  /** Undefined if everything was erased. */
  display?: Display;
  canDestoryOriginal: boolean;
}

interface SaveOptions {
  autoSelected?: boolean;
  /** Removes the original picture if everything was erased. */
  autoDestroyOriginal?: boolean;
}

type AppliedTools = ImageProcess['appliedTool'];

/** A second canvas, used only for editing pictures. */
export interface ImageToolCanvas {
  readonly imageProcess: ImageProcess | undefined;
  processImageInToolCanvas(options: ImageProcessOptions, centre?: boolean): void;
  closeImageProcess(display?: Display, options?: { resetViewportPos?: boolean }): void;
  updateViewportConfig(config: { gridVisible?: boolean; backdropVisible?: boolean }): void;
}

type EditingCanvas = Pick<ImageToolCanvas, 'imageProcess' | 'closeImageProcess'>;

/** Functions to crop, erase and clear parts of a picture. */
export function imageProcessApi(context: CanvasContext) {
  const { changes, config, events, modes, plugins, scene, selection, view } = context;
  let showDesign: (() => void) | undefined;
  const centredView = new CentredView(view);

  const current = () => {
    const mode = modes.curSubEditMode;
    return mode instanceof ImageProcessMode ? mode : undefined;
  };
  const lifecycle = () => (config.imageProcessConfig?.lifecycle ?? {}) as Lifecycle;
  /** Only displays that can be replaced by the result, which parts of components can't. */
  const sourceOf = (isBackground: boolean) =>
    isBackground ? view.backgroundSprite : selection.displays.find(({ isPart }) => !isPart);

  function open(options: ImageProcessOptions, centre: boolean): void {
    modes.finishCurMode();
    selection.clear();
    lifecycle().onOpen?.();
    if (centre) centredView.center();
    const process = new ImageProcess(context, options);
    modes.updateSubEditMode(SubEditMode.IMAGE_PROCESS, { process });
  }

  /** Waits until the photo is read. If it can't be read, the editor closes. */
  async function whenReady(canvas: EditingCanvas): Promise<void> {
    const process = canvas.imageProcess;
    try {
      await process?.ready;
    } catch (error) {
      if (canvas.imageProcess === process) canvas.closeImageProcess();
      throw error;
    }
  }

  /** Closes the editor and selects the display instead of the edited one. */
  function closeImageProcess(
    display?: Display,
    { resetViewportPos = true }: { resetViewportPos?: boolean } = {},
  ): void {
    if (!current()) return;
    if (!resetViewportPos) centredView.keep();
    modes.updateSubEditMode(null);
    if (display?.interactive) selection.select([display], []);
  }

  // This also covers other ways of closing: by the host, by Escape, or by another mode.
  events.on('SUB_EDIT_MODE_CHANGED', ({ prev, phase }) => {
    if (prev.subEditMode !== SubEditMode.IMAGE_PROCESS || phase !== 'after') return;
    centredView.restore();
    lifecycle().onClose?.();
  });

  /** Replaces the picture by the result, in one step of the history. */
  function commit(source: Display, result: Display | undefined, record: boolean, options: SaveOptions): void {
    if (result === source) return;
    const { autoSelected = true, autoDestroyOriginal = false } = options;
    // Looked up again: while a copy was edited on another canvas, undo, redo or the host may have replaced the picture.
    const old = scene.all().filter(({ id }) => id === source.id);
    if (!result) {
      if (autoDestroyOriginal && old.length > 0) removeDisplays(context, old, { needRecord: record });
      return;
    }
    const change = { type: 'update', displays: [result], attributes: 'texture' } as const;
    changes.run({ ...change, needRecord: record, effectData: { texture: true } }, () => {
      const isReplaced = result.id === source.id;
      if (isReplaced) scene.remove(old);
      scene.add([result], { autoSelected, ignoreUpdateZOrder: isReplaced });
    });
  }

  /** Returns the result of the edit. Undefined if the user has left the editor before it was written. */
  async function finish(
    canvas: EditingCanvas,
  ): Promise<{ result?: Display; process: ImageProcess } | undefined> {
    const process = canvas.imageProcess;
    if (!process) return undefined;
    const isLeft = () => canvas.imageProcess !== process || process.destroyed;
    if (process.locking) {
      // A host may save right after opening, while the photo is still being read.
      await process.ready;
      if (isLeft()) return undefined;
    }
    if (process.locking) throw new Error('failed to save imageProcess when it is locking');
    const result = process.isUntouched ? process.oldDisplay : await process.getResult();
    if (isLeft()) {
      result?.destroy();
      return undefined;
    }
    canvas.closeImageProcess();
    return { result, process };
  }

  const api = {
    get imageProcess(): ImageProcess | undefined {
      return current()?.process;
    },

    /** Opens the first selected picture, or the photo of the machine's bed. The design is hidden meanwhile. */
    async processImage(isBackground = false, centre = true): Promise<void> {
      const display = sourceOf(isBackground);
      if (!display) return;
      const mode = modes.curSubEditMode;
      const copy = await cloneImageProcessDisplay(context, display);
      // The user has started something else meanwhile.
      if (display.destroyed || modes.curSubEditMode !== mode) return releaseCanvas(copy.surface);
      open({ ...copy, display, isBackground }, centre);
      await whenReady(api);
    },

    /** Like `processImage`, but on a separate canvas. */
    async processImageNew(
      toolCanvas: ImageToolCanvas,
      isBackground = false,
      centre = true,
      mountMode: MountMode = 'stage',
    ): Promise<void> {
      const display = sourceOf(isBackground);
      if (!display || toolCanvas.imageProcess) return;
      const copy = await cloneImageProcessDisplay(context, display);
      if (display.destroyed || toolCanvas.imageProcess) return releaseCanvas(copy.surface);
      lifecycle().onOpen?.();
      toolCanvas.updateViewportConfig({ gridVisible: false, backdropVisible: false });
      const place = { display, isBackground, isOpen: followProject(context) };
      toolCanvas.processImageInToolCanvas({ ...copy, ...place, mountMode }, centre);
      await whenReady(toolCanvas).catch((error) => {
        lifecycle().onClose?.();
        throw error;
      });
    },

    processImageInToolCanvas(options: ImageProcessOptions, centre = true): void {
      open({ mountMode: 'stage', ...options }, centre);
    },

    updateImageProcessTool(tool: ImageProcessToolName, attributes: ImageToolAttributes = {}): void {
      const mode = current();
      if (!mode?.process) throw new Error('There is no image process');
      const { curPlugin: plugin, process } = mode;
      if (tool === 'cutter') view.toWheelMode(false, true, true);
      else view.toWheelMode();
      const translateEnabled = !(tool === 'cutter' && process.mountMode === 'stage');
      selection.transformer.updateOptions({ translateEnabled });
      if (plugin) {
        plugin.isStickEnlarge = attributes.isStickEnlarge ?? plugin.isStickEnlarge;
        plugin.isSyncScale = attributes.isSyncScale ?? plugin.isSyncScale;
      }
      process.updateTool(tool, attributes);
    },
    updateImageProcessRadio: (ratio?: string) => current()?.process?.updateRadio(ratio),
    updateCropperSize: (width: number, height: number) =>
      plugins.notify({ eventName: 'TRANSFORMER_CHANGE_SIZE', data: { width, height } }),
    updateCropperlockRadio(isLocked: boolean): void {
      const box = current()?.process?.cutter.selector;
      if (!box) return;
      box.lockRatio = isLocked;
      if (!isLocked) selection.transformer.setLimitSize(0, 0);
    },
    cancelImageProcessTool: () => current()?.process?.cancel(),
    confirmImageProcessTool: () => current()?.process?.confirm(),

    /** Fails while a step is being computed. Undefined if the editor was left before the picture was written. */
    async saveImageProcess(record = true, options: SaveOptions = {}): Promise<SaveResult | undefined> {
      const finished = await finish(api);
      if (!finished) return undefined;
      const { process, result } = finished;
      commit(process.oldDisplay, result, record, options);
      lifecycle().onSave?.();
      const isReplaced = result !== process.oldDisplay;
      return {
        display: result,
        canDestoryOriginal: isReplaced && process.enableDestroyOriginalDisplay(),
      };
    },

    /** Takes over the tool canvas's result, unless another project is open by now: its photo may have the same id. */
    async saveImageProcessNew(
      toolCanvas?: ImageToolCanvas,
      record = true,
      autoSelected = true,
    ): Promise<{ appliedTool: AppliedTools } | undefined> {
      const finished = toolCanvas && (await finish(toolCanvas));
      if (!finished) return undefined;
      const { process, result } = finished;
      if (process.options.isOpen?.() === false) {
        result?.destroy();
        lifecycle().onClose?.();
        return undefined;
      }
      commit(process.oldDisplay, result, record, { autoSelected });
      lifecycle().onSave?.();
      lifecycle().onClose?.();
      log.log('[ appliedTool ] >', process.appliedTool);
      return { appliedTool: process.appliedTool };
    },

    closeImageProcess,
    closeImageProcessNew(toolCanvas?: ImageToolCanvas): { appliedTool: AppliedTools } | undefined {
      const appliedTool = toolCanvas?.imageProcess?.appliedTool;
      if (!appliedTool) return undefined;
      toolCanvas.closeImageProcess();
      lifecycle().onClose?.();
      log.log('[ appliedTool ] >', appliedTool);
      return { appliedTool };
    },

    /** Uses the crop box only to choose an area, and returns its corners in pixels of the picture. */
    confirmSelectImageArea(): [[number, number], [number, number]] | undefined {
      const process = current()?.process;
      const area = process?.curToolName === 'cutter' ? process.cutter.getSelectorAreaByBitmap() : undefined;
      if (area) closeImageProcess(undefined, { resetViewportPos: false });
      return area;
    },
    cancelSelectImageArea(): void {
      closeImageProcess();
      selection.clear();
    },

    /** Copies the selection to the tool canvas when its picture is loaded. */
    async prepareSelectedForToolCanvas(
      toolCanvas: Pick<ImageToolCanvas, 'updateViewportConfig'> & {
        importDisplayJSON(records: readonly DisplayJSON[]): unknown;
      },
    ): Promise<{ bitmapJSON: DisplayJSON; displaysBounds: Rect } | undefined> {
      const { displays } = selection;
      const records = displays.map((display) => scene.record(display, { texture: true }));
      const displaysBounds = boundsToRect(getDisplaysBounds([...displays], view));
      const [bitmapJSON] = records as (DisplayJSON & { base64?: string })[];
      if (!bitmapJSON) return undefined;
      log.log('displaysBounds', displaysBounds);
      if (bitmapJSON.base64) await loadStoredImage(bitmapJSON.base64);
      toolCanvas.importDisplayJSON(records);
      toolCanvas.updateViewportConfig({ gridVisible: false, backdropVisible: false });
      return { bitmapJSON, displaysBounds };
    },
    /** False hides the design, so that it can't be selected. */
    toggleTransformer(isOn: boolean): void {
      if (!isOn) showDesign ??= hideDesign(context);
      else {
        showDesign?.();
        showDesign = undefined;
      }
    },
    async cloneImageProcessDisplay(display: Display): Promise<Omit<WorkingCopy, 'paint'>> {
      const { paint, ...copy } = await cloneImageProcessDisplay(context, display);
      await paint?.();
      return copy;
    },
    setViewportCenter: () => centredView.center(),
    resetViewportPosition: () => centredView.restore(),
  };
  return api;
}
