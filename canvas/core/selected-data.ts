import type { Display } from '../displays/display';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';

/** The selection in the form for the host's panels. */
export interface SelectedData {
  canvasId: string;
  selectedJSON: DisplayJSON[];
  isGroup: boolean;
  groupNum: number;
  /** Members of a group count as one. */
  selectedLength: number;
  /** The box around the selection. If a single display is selected, this is its whole record. */
  groupJSON: DisplayPatch;
  bitmapMask: string;
}

/** Whether a toolbar offers to combine the displays. */
export const canCombine = (displays: readonly Display[]) =>
  displays.length > 1 && displays.every(({ isClosePath }) => isClosePath);
