/*
 * Gathers the makers of finger-joint boxes under their names, and writes a panel as path text with
 * its slots as further contours.
 */
import type { BoxPanel } from './box-panels';
import { basedBox, boxWithFingerJoints, closedBox } from './boxes';
import { halfBox } from './half-box';
import { polygonsText } from './shape-texts';

export const FINGER_JOINT_BOXES = { boxWithFingerJoints, basedBox, closedBox, halfBox };

/** The panel's outline, then its slots. */
export function panelText({ outline, rects }: BoxPanel): string {
  return polygonsText([outline, ...rects]);
}
