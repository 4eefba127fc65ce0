import { type BoxParams, computeBoxSizes } from '@/canvas/geometry/box-panels';
import type { FINGER_JOINT_BOXES } from '@/canvas/geometry/box-texts';
import { fingerEdge, slotRow } from '@/canvas/geometry/finger-joints';

export type BoxKind = keyof typeof FINGER_JOINT_BOXES;

export interface PageBox extends BoxParams {
  edgeWidth: number;
  section1: number;
  section2: number;
}

/** How much material the walls of the finished box take, measured on the box and not on its panels. */
export function wallVolume(kind: BoxKind, box: PageBox): number {
  const { IW, ID, IH, OW, OD, OH } = computeBoxSizes(box);
  const t = box.materialThickness;
  if (kind === 'boxWithFingerJoints') return OW * OD * OH - IW * ID * (OH - t);
  if (kind === 'closedBox') return OW * OD * OH - IW * ID * IH;
  if (kind === 'basedBox') {
    const plate = (OW + 2 * box.edgeWidth) * (OD + 2 * box.edgeWidth) * t;
    return plate + OW * OD * (IH + t) - IW * ID * IH;
  }
  const width = box.section1 + box.section2 + 3 * t;
  const triangle = ((box.depth + t) * (box.height + t)) / 2;
  return t * (3 * triangle + width * (box.depth + t) + width * (box.height + 2 * t));
}

/** Widths of a finger and of the slot that it fills, as they are cut. */
export function jointWidths({ kerf, tabWidth, materialThickness }: PageBox): {
  finger: number;
  slot: number;
} {
  const joint = { length: 3 * tabWidth, tabWidth, thickness: materialThickness, padding: kerf / 2 };
  const tips = fingerEdge(joint).filter(({ y }) => y < 0);
  const [slot] = slotRow(joint);
  return { finger: tips[1]!.x - tips[0]!.x, slot: slot![2]!.x - slot![1]!.x };
}
