import * as z from 'zod';
import { defineEvent } from './notifications';

/** Why the machine's homing was interrupted, in the words of `resetInterruptReason`. */
export const NEED_RESET_REASONS = [
  'device.fennowmini.close_gap',
  'device.fennowmini.install_usb_key',
  'device.fennowmini.install_border_heighten',
  'device.fennowmini.close_heighten_door',
] as const;
export type NeedResetReason = (typeof NEED_RESET_REASONS)[number];

export function toNeedResetReason(raw: unknown): NeedResetReason | undefined {
  return NEED_RESET_REASONS.find((reason) => reason === raw);
}

/** Tells the native side that the machine must be homed before it does anything else. */
export const pushNeedReset = defineEvent({
  name: 'needReset',
  domain: 'fennowm',
  description: 'Homing was interrupted: the machine must be homed first.',
  payload: z.object({
    resetInterrupt: z.literal(true),
    reason: z.enum(NEED_RESET_REASONS).optional(),
  }),
});

export interface ResetInterruption {
  resetInterrupt: boolean;
  reason?: NeedResetReason;
}

/** The notice to send after a change: for a new interruption, or a new reason of a known one. Otherwise undefined. */
export function needResetNotice(
  before: ResetInterruption | undefined,
  now: ResetInterruption,
): { resetInterrupt: true; reason?: NeedResetReason } | undefined {
  if (!now.resetInterrupt) return undefined;
  const isKnown = before?.resetInterrupt && (!now.reason || now.reason === before.reason);
  return isKnown ? undefined : { resetInterrupt: true, ...(now.reason && { reason: now.reason }) };
}
