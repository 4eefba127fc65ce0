import * as z from 'zod';
import type { CheckKey } from '@/common/business-error';

/** Any object, with all its fields. For records whose content depends on the model. */
export const freeFormRecord = z.looseObject({});

/** The same for answers, which need not be copied. */
export const freeFormAnswer = z.custom<Record<string, unknown>>(
  (value) => typeof value === 'object' && value !== null && !Array.isArray(value),
);

export const anyValue = z.any();

const serial = z.string().optional();

/**
 * The name of a machine or task. This app itself sends null for unknown names, and the screens may send it back. A stop or a
 * connect must not fail because of that. Calls that begin something still refuse null, as the current machine may be the
 * wrong one.
 */
export const optionalName = z
  .string()
  .nullish()
  .transform((name) => name ?? undefined);

/**
 * The device that the accessory belongs to. If several devices are connected, it must be given: otherwise the call reads and
 * changes the accessory of the active one.
 */
export const accessoryHostSn = serial;

/** The device that the call is for; by default the active one. */
export const bySerial = z.object({ snCode: serial });

/** The same for calls that pause, stop or end something. */
export const bySerialToStop = z.object({ snCode: optionalName });

/** Like `bySerial`, for endpoints that are also called without a payload. */
export const bySerialOrNothing = z.preprocess((payload) => payload ?? {}, bySerial);

// Checks that many endpoints share, to be spread into `throws`.
export const connectionGuard: CheckKey[] = ['COMMON_DISCONNECTED', 'COMMON_BUSY'];
export const laserMotionGuard: CheckKey[] = ['LR_FOCUSING', 'LR_MEASURING'];

/** The `timeoutMs` of calls that take as long as the work itself. */
export const LONG_WORK_MS = 600_000;
