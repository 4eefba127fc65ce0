/*
 * Runs a tracing session from start to end. Starting waits for the picture's render task, centres
 * the view and hands a new `ImageTracing` to the sub edit mode, which destroys it on ending. In
 * between, the host reads the pixels and adds paths. Saving or confirming moves the outlines from
 * the preview into the scene as one change. The running tracing isn't stored here but looked up in
 * the current mode.
 */
import type { CanvasContext } from '../../core/canvas-context';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import type { Display } from '../../displays/display';
import { createGroup } from '../../selection/groups';
import type { DisplayJSON } from '../../vocab/display-json';
import { SubEditMode } from '../../vocab/tools';
import { CentredView } from './centred-view';
import { ImageTracing } from './image-tracing';
import { ImageTracingMode } from './image-tracing-mode';

/** Converts pictures to outlines. The host traces the picture, the canvas shows the outlines and adds them to the design. */
export function imageTracingApi(context: CanvasContext) {
  const { changes, events, modes, scene, selection, view } = context;
  const centredView = new CentredView(view);

  const current = () => {
    const mode = modes.curSubEditMode;
    return mode instanceof ImageTracingMode ? mode.tracing : undefined;
  };
  const needed = () => {
    const tracing = current();
    if (!tracing) throw new Error('There is no image tracing');
    return tracing;
  };
  const closeImageTracing = () => {
    if (current()) modes.updateSubEditMode(null);
  };

  // Listens to the mode change instead of restoring in `closeImageTracing`, so the view also comes
  // back when Esc ends the tracing.
  events.on('SUB_EDIT_MODE_CHANGED', ({ prev, phase }) => {
    if (prev.subEditMode === SubEditMode.IMAGE_TRACING && phase === 'after') centredView.restore();
  });

  /** Adds all outlines in one step of the history. */
  function addPaths(isGroup: boolean): Display[] {
    // Must come before closing, as ending the mode destroys the outlines that are still in the
    // preview.
    const displays = needed().takePaths();
    closeImageTracing();
    if (displays.length === 0) return displays;
    selection.clear();
    changes.run({ type: 'add', displays, attributes: 'all' }, () => {
      // The layer colour given by the host gives way to the traced one: '#000000' with the colour
      // '255,128,0' ends as '#ff8000'.
      for (const display of displays) display.layerColor = display.layerTag;
      scene.add(displays, { autoSelected: isGroup });
      // A single outline is added without a group around it.
      if (isGroup && displays.length > 1) createGroup(context, displays);
    });
    return displays;
  }

  return {
    get imageTracing(): ImageTracing | undefined {
      return current();
    },
    /** Starts tracing the first selected picture. */
    async setImageTracingMode(centre = true): Promise<void> {
      view.toWheelMode();
      const [display] = selection.displays;
      if (!(display instanceof BitmapDisplay)) return;
      // Remembered before the wait, to notice afterwards whether another mode has begun.
      const mode = modes.curSubEditMode;
      await display.asyncRenderComputeTask();
      // The user has started something else meanwhile.
      if (display.destroyed || modes.curSubEditMode !== mode) return;
      modes.finishCurMode();
      if (centre) centredView.center();
      const tracing = new ImageTracing(context, display);
      modes.updateSubEditMode(SubEditMode.IMAGE_TRACING, { tracing });
    },
    getTracingDisplayImageData: (maxSize?: number) => needed().getImageData(maxSize),
    // Without a tracing this returns undefined, whereas reading or saving throws.
    addPathToContainer: (dPath: string, layerColor: string, color: string): Display | undefined =>
      current()?.addPath(dPath, layerColor, color),
    clearTracingPath: () => current()?.clearPaths(),
    getTraceDisplay: (): (DisplayJSON & { points: { length: number } })[] =>
      needed().traceDisplays.map((display) => {
        const { countGraphicsPoints } = display as Partial<{ countGraphicsPoints(): number }>;
        return { ...scene.record(display), points: { length: countGraphicsPoints?.call(display) ?? 0 } };
      }),
    getTracingOriginDisplay: () => scene.record(needed().display),
    saveImageTracing: () => addPaths(true).map(({ id, originColor }) => ({ id, originColor })),
    confirmImageTracing: () => addPaths(false),
    closeImageTracing,
  };
}
