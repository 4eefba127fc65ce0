/*
 * Builds a table that is read first by action, then by the printer's mode, and yields the key of
 * the message that refuses the action. Most actions share one full row; the few written out after
 * the spread replace it with a narrower one, so they must stay behind it.
 */
import { UvDeviceAction } from './device-actions';
import type { UvDeviceState } from './device-states';

type BusyRow = Readonly<Partial<Record<UvDeviceState, string>>>;

const working: BusyRow = {
  WorkPlay: 'device.pv220.processing',
  WorkPause: 'device.pv220.processing',
};
const drying: BusyRow = { WorkDrying: 'device.pv220.processing' };
const moving: BusyRow = { Motion: 'device.pv220.motion_resetting' };
const otherwise: BusyRow = {
  Measure: 'device.pv220.measuring',
  Scan: 'device.pv220.scanning',
  Calibration: 'device.pv220.calibrating',
  Upgrade: 'device.pv220.upgrading',
  Sleep: 'device.pv220.head_sleeping_wake',
  Error: 'device.pv220.fatal_restart',
  Initial: 'device.pv220.activating',
  Clean: 'device.pv220.cleaning_2',
  Network: 'device.pv220.activating',
  LowPower: 'device.pv220.head_sleeping_wake',
};
/**
 * Idle and WorkReady are in none of the groups, so no action is refused in them.
 */
const always: BusyRow = { ...otherwise, ...working, ...drying, ...moving };

const { RESET_PRINT_HEAD, GET_AXIS_POSITION, CUTTING, STOP_EXECUTION } = UvDeviceAction;
/**
 * These get no row at all, so they stay possible even in Error or while printing.
 */
const neverRefused: readonly UvDeviceAction[] = [
  RESET_PRINT_HEAD,
  GET_AXIS_POSITION,
  CUTTING,
  STOP_EXECUTION,
];

/** By action and mode of the printer, why the action can't be done now. What isn't listed is allowed. */
export const uvBusyMessages: Readonly<Partial<Record<UvDeviceAction, BusyRow>>> = {
  ...Object.fromEntries(
    Object.values(UvDeviceAction)
      .filter((action) => !neverRefused.includes(action))
      .map((action) => [action, always]),
  ),
  print: { ...otherwise, ...moving },
  batchPrint: { ...otherwise, ...moving, ...drying },
  motionReset: { ...otherwise, ...working, ...drying },
  moveUp: { ...otherwise, ...working, ...drying },
};
