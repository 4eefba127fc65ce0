import * as z from 'zod';
import type { CheckKey } from '@/common/business-error';

/** Any object, with all its members: records whose content depends on the model. */
export const freeFormRecord = z.looseObject({});

export const anyValue = z.any();

/**
 * The device that owns the accessory. With several devices connected it must be given, or the call reads
 * and changes the accessory of the active one.
 */
export const accessoryHostSn = z.string().optional();

// Pre-checks that many endpoints share; splice them into `throws`.
export const connectionGuard: CheckKey[] = ['COMMON_DISCONNECTED', 'COMMON_BUSY'];
export const laserMotionGuard: CheckKey[] = ['LR_FOCUSING', 'LR_MEASURING'];
