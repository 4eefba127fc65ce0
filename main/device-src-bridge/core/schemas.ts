import * as z from 'zod';
import type { CheckKey } from '@/common/business-error';

/** Any object, with all its members: records whose content depends on the model. */
export const freeFormRecord = z.looseObject({});

/** The same for answers, whose members need no copying. */
export const freeFormAnswer = z.custom<Record<string, unknown>>(
  (value) => typeof value === 'object' && value !== null && !Array.isArray(value),
);

export const anyValue = z.any();

const serial = z.string().optional();

/**
 * Names a machine or its task. Of what isn't known this surface itself tells null, which screens may hand on: neither a
 * stop nor a connection may fail by that. What begins something refuses it: the current machine may be another one.
 */
export const optionalName = z
  .string()
  .nullish()
  .transform((name) => name ?? undefined);

/**
 * The device that owns the accessory. With several devices connected it must be given, or the call reads
 * and changes the accessory of the active one.
 */
export const accessoryHostSn = serial;

/** The device that is meant; the active one without. */
export const bySerial = z.object({ snCode: serial });

/** The same for what pauses, stops or ends something. */
export const bySerialToStop = z.object({ snCode: optionalName });

/** As `bySerial`, for endpoints that are also called with nothing at all. */
export const bySerialOrNothing = z.preprocess((payload) => payload ?? {}, bySerial);

// Pre-checks that many endpoints share; splice them into `throws`.
export const connectionGuard: CheckKey[] = ['COMMON_DISCONNECTED', 'COMMON_BUSY'];
export const laserMotionGuard: CheckKey[] = ['LR_FOCUSING', 'LR_MEASURING'];

/** The `timeoutMs` of calls that last as long as the work itself. */
export const LONG_WORK_MS = 600_000;
