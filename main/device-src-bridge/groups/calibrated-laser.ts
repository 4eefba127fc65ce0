import { BusinessError } from '@/common/business-error';
import type { Ext } from '@/ext-framework/contract/ext';
import { findMethod, requireExt } from '@/main/device-src-bridge/core/device-access';
import { CANCELLED } from '../core/errors';

/** The laser that the native screens have begun to calibrate last. Their later steps name none. */
let calibrated: Ext | undefined;

/** The target of the steps by which a calibration may begin. */
export function toCalibrate(): Ext {
  calibrated = requireExt();
  return calibrated;
}

const isAnother = (ext: Ext) => calibrated !== undefined && calibrated.instanceId !== ext.instanceId;

/** The target of steps that store: what was read off the marks of one laser would spoil the jobs of another. */
export function toStore(): Ext {
  const ext = requireExt();
  if (!isAnother(ext)) return ext;
  throw new BusinessError(CANCELLED, 'another device has become the active one');
}

/**
 * The target of a cancel. Whoever turns to another machine ends the marks with that, and the screen that closes behind him
 * may cancel them once more: the job of the other machine must not end, but marks that its own page has begun.
 */
export const toCancel = (method: string, calibration: string) => (): object => {
  const ext = requireExt();
  if (!isAnother(ext)) return ext;
  const ends = [calibrated, ext].map((laser) => findMethod(laser, `${calibration}.engraving.abandon`));
  return { [method]: () => Promise.all(ends.map((end) => end?.())) };
};
