/*
 * Builds the object through which the host controls what is drawn behind the design. The stage
 * background is created here and follows the size of the surface, while calls for the pictures on
 * the bed are passed on to the view's `backgrounds`. The grid comes from a plugin, so the code
 * that uses it has to cope with its absence.
 */
import type { Container } from 'pixi.js';
import type { CanvasContext } from '../core/canvas-context';
import type { Size } from '../geometry/types';
import type { BackgroundOptions, LocalBackgroundOptions } from './backgrounds';
import type { MarkerOptions } from './capture-marker';
import { StageBackground } from './stage-background';
import type { CanvasViewport, ViewUpdate } from './viewport';

/** Everything below the design: the photo of the machine's bed, a picture of the user, and the grid. */
export function backgroundApi({ events, options, plugins, surface, ...context }: CanvasContext) {
  const view = context.view as CanvasViewport;
  const { backgrounds } = view;
  const stageBackground = new StageBackground(() => surface);
  surface.stage.addChild(stageBackground);
  surface.on('resize', (size) => stageBackground.resize(size));

  const updateStageBg = (background: string | Container, size?: Size) =>
    void stageBackground.updateBg(background, size);
  // Looked up anew at each call, so a grid plugin that is added or removed later is noticed.
  const grid = () => (plugins.find('grid') as { gridInstance?: Container } | undefined)?.gridInstance;
  if (options.appConfig?.backdrop) updateStageBg(options.appConfig.backdrop);

  return {
    updateStageBg,
    clearStageBg: () => stageBackground.clearBg(),
    updateAppConfig({
      interactiveChildren,
      backdrop,
    }: {
      interactiveChildren?: boolean;
      backdrop?: string;
    }): void {
      // An explicit false is applied; only a missing value leaves the stage as it is.
      if (interactiveChildren !== undefined) surface.stage.interactiveChildren = interactiveChildren;
      if (backdrop) updateStageBg(backdrop, { width: view.screenWidth, height: view.screenHeight });
    },

    updateBackdrop(change?: BackgroundOptions, image?: unknown): void {
      backgrounds.update(change, image);
      // The event tells whether there is a picture now, not whether it has loaded. With null, the
      // picture stays and no event is sent.
      if (image === undefined || image instanceof HTMLImageElement) {
        events.emit('UPDATE_BACKDROP_RESULT', !!backgrounds.sprite);
      }
    },
    destroyBackdrop: () => backgrounds.setImage(null),
    setLocalBackdrop: (image: unknown, change?: LocalBackgroundOptions) =>
      backgrounds.setLocalImage(image, change),
    updateLocalBackgroundImage: (change: LocalBackgroundOptions) => backgrounds.updateLocal(change),
    setLocalBackdropVisible(isVisible: boolean): void {
      backgrounds.isLocalVisible = isVisible;
    },
    showBackground(): void {
      backgrounds.visible = true;
    },
    // Hides the user's picture too, as both lie in the same container.
    hideBackground(): void {
      backgrounds.visible = false;
    },
    backgroundVisible: () => backgrounds.visible,

    get gridVisible(): boolean | undefined {
      return grid()?.visible;
    },
    set gridVisible(isVisible: boolean) {
      const lines = grid();
      if (lines) lines.visible = isVisible;
    },
    // The grid is added last, so it replaces one given by the caller.
    updateViewportConfig: (change: ViewUpdate) =>
      view.updateViewportConfig({ ...change, gridInstance: grid() }),
    /** Lets the user choose a position on the machine's bed. */
    setupAssistantEle: (marker?: MarkerOptions) =>
      view.setupAssistantEle({ ...marker, gridInstance: grid() }),
  };
}
