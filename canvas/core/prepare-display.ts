/*
 * Fits a display to the canvas's configuration by sending one patch through `parseJSON`, then adds
 * a hit area and a content listener where the display has the members for them. The order matters,
 * as the test for the hit area reads `enableFill` after the patch has been applied.
 */
import type { Display } from '../displays/display';
import { globalManager } from '../displays/global-manager';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { DrawEvent } from '../vocab/events';
import type { CanvasDisplayConfig } from './canvas-context';

/** Members that only some displays have. */
type Prepared = Display & {
  addHitArea?(): void;
  updateFlattenDisplay?(...args: unknown[]): void;
};

/** Gives a new display the canvas's settings. Its own layer and fill stay. */
export function prepareDisplay(display: Prepared, config: CanvasDisplayConfig): void {
  const isBitmap = display.type === DisplayType.BITMAP;
  // The defaults only step in for undefined, so an empty `layerTag` counts as the display's own
  // and stays.
  const { layerTag = config.layerTag, layerColor = config.layerColor } = display;
  const patch: DisplayPatch = {
    ...config,
    layerTag,
    layerColor,
    isFill: (config.enableShowFill ?? true) && display.isFill,
  };
  if (!isBitmap) patch.enableFill = globalManager.enableFill;
  display.interactive = true;
  display.parseJSON(patch);
  if (!isBitmap && !display.enableFill && !display.hitArea) display.addHitArea?.();
  if (display.updateFlattenDisplay) {
    display.on(DrawEvent.CONTENT_UPDATED, display.updateFlattenDisplay, display);
  }
}
