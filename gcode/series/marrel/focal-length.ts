import { commandNumber } from '../../command-number';
import type { CanvasDeviceData, ModeSettings } from '../../job/types';

// How far the head goes down, in mm. Without the setting for it, the head stays where the user has put it.

/** The modes in which the work lies on the floor below the bed. */
const FLOOR_MODES = [
  'PASS_THROUGH',
  'FREE_PLANE',
  'CURVE_PROCESS',
  'LASER_CONVEYOR_FEEDER',
  'LASER_CYLINDER',
];

export function marrelFocalLength(
  { mode, data }: CanvasDeviceData,
  zMax: number,
  maxThickness: number,
): number | undefined {
  const name = mode === 'LASER_PLANE' ? 'thickness' : 'focalLength';
  const setting = data[mode]?.[name];
  if (setting == null) return undefined;
  const value = commandNumber(setting, name);
  return FLOOR_MODES.includes(mode) ? zMax - maxThickness + value : zMax - value;
}

export function halvikFocalLength({ mode, data }: CanvasDeviceData, zMax: number): number | undefined {
  const settings = data[mode]!;
  const height = mode === 'LASER_PLANE' ? settings.thickness : cylinderHeight(settings);
  if (height == null || Number.isNaN(height)) return undefined;
  const value = commandNumber(height, 'thickness');
  return value === 0 ? 0 : zMax - value;
}

/** Between the rollers of the rotary attachment, by its gear. */
const ROLLER_SPACING: Partial<Record<number, number>> = { 1: 20, 2: 55, 3: 75 };
const ROLLER_DIAMETER = 17;
const ROLLER_AXIS_HEIGHT = 30;
const ATTACHMENT_HEIGHT = 70;

/** The top of a cylinder that lies on the rollers; NaN if it would fall through between them. */
function cylinderHeight({ diameter, gear, zOffset }: ModeSettings): number {
  const radius = commandNumber(diameter, 'diameter') / 2;
  const spacing = ROLLER_SPACING[Number(gear)] ?? Number.NaN;
  const axis = Math.sqrt((ROLLER_DIAMETER / 2 + radius) ** 2 - spacing ** 2 / 4);
  const height = ROLLER_AXIS_HEIGHT + axis + radius - ATTACHMENT_HEIGHT + commandNumber(zOffset, 'zOffset');
  return Number(height.toFixed(2));
}
