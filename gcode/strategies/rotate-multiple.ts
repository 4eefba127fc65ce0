import type { CanvasDeviceData } from '../job/types';

/** What the machine counts as one turn of its rotary axis. */
const ONE_TURN = 128;

/** How far the rotary axis goes for a length of the design, if the mode turns anything. */
export function rotateMultipleOf(
  { mode, data }: CanvasDeviceData,
  rollerMultiple?: number,
): number | null | undefined {
  if (mode === 'LASER_CYLINDER') {
    const { rotaryAttachmentType = 'roller', perimeter } = data[mode]!;
    if (rotaryAttachmentType === 'roller') return rollerMultiple || 0.6;
    return rotaryAttachmentType === 'catch' ? turnMultiple(perimeter) : undefined;
  }
  if (mode === 'LASER_CONVEYOR_FEEDER') return turnMultiple(data[mode]!.perimeter) ?? null;
  return undefined;
}

function turnMultiple(perimeter: unknown): number | undefined {
  return typeof perimeter === 'number' && perimeter ? -ONE_TURN / perimeter : undefined;
}
