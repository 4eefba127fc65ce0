import type { Display } from '../displays/display';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';

/** The selection as the host's panels read it. */
export interface SelectedData {
  canvasId: string;
  selectedJSON: DisplayJSON[];
  isGroup: boolean;
  groupNum: number;
  /** Displays that share a group count once. */
  selectedLength: number;
  /** The box around the selection; the whole record when a single display is selected. */
  groupJSON: DisplayPatch;
  bitmapMask: string;
}

/** Whether a toolbar offers to combine them. */
export const canCombine = (displays: readonly Display[]) =>
  displays.length > 1 && displays.every(({ isClosePath }) => isClosePath);
