/*
 * Turns the measures of a box into one PATH display for each panel that can be made. The geometry
 * comes from FINGER_JOINT_BOXES, and the input displays are ignored. A missing measure marked
 * REQUIRED makes readParams throw before any panel is computed.
 */
import type { BoxPanel } from '../../../geometry/box-panels';
import { FINGER_JOINT_BOXES, panelText } from '../../../geometry/box-texts';
import { makeDisplay } from '../frame';
import { operation, REQUIRED } from '../operation';

/**
 * The kerf may be left out and then counts as 0, unlike thickness and tab width.
 */
const MATERIAL = { materialThickness: REQUIRED, kerf: 0, tabWidth: REQUIRED };
const SIZES = { ...MATERIAL, sizeBy: '', width: REQUIRED, depth: REQUIRED, height: REQUIRED };

const panels = (made: BoxPanel[]) =>
  made.flatMap((panel) => makeDisplay('PATH', { dPath: panelText(panel) }));

/** The panels of boxes, side by side for cutting. */
export const BOXES = {
  boxWithFingerJoints: operation(SIZES, (_, params) =>
    panels(FINGER_JOINT_BOXES.boxWithFingerJoints(params)),
  ),
  closedBox: operation(SIZES, (_, params) => panels(FINGER_JOINT_BOXES.closedBox(params))),
  basedBox: operation({ ...SIZES, edgeWidth: REQUIRED }, (_, params) =>
    panels(FINGER_JOINT_BOXES.basedBox(params)),
  ),
  halfBox: operation(
    { ...MATERIAL, depth: REQUIRED, height: REQUIRED, section1: 0, section2: 0, section3: 0 },
    (_, params) => panels(FINGER_JOINT_BOXES.halfBox(params)),
  ),
};
