import { BusinessError } from '@/common/business-error';
import type { Ext } from '@/ext-framework/contract/ext';
import { findMethod, requireExt } from '@/main/device-src-bridge/core/device-access';
import { CANCELLED } from '../core/errors';

/** The targets of the calls by which native screens lead a calibration. Only the first of them can mean any machine. */
export function calibratedMachine() {
  /** The one that was begun last. */
  let calibrated: Ext | undefined;

  /** Of steps by which a calibration may begin. */
  function toCalibrate(): Ext {
    calibrated = requireExt();
    return calibrated;
  }

  const isAnother = (ext: Ext) => calibrated !== undefined && calibrated.instanceId !== ext.instanceId;

  /** Of steps that store or move: what was read off the marks of one laser would spoil the jobs of another. */
  function toStore(): Ext {
    const ext = requireExt();
    if (!isAnother(ext)) return ext;
    throw new BusinessError(CANCELLED, 'another device has become the active one');
  }

  return {
    toCalibrate,
    toStore,

    /** The same for steps that tell by their answer that they have not stored. */
    toTryStoring: (method: string) => (): object => {
      const ext = requireExt();
      return isAnother(ext) ? { [method]: () => false } : ext;
    },

    /** Of a step that ends what the same call has begun: behind its user it would begin that on the other laser. */
    toToggle(): Ext {
      toStore();
      return toCalibrate();
    },

    /**
     * Of a cancel. Whoever turns to another machine ends the marks with that, and the screen that closes behind him may
     * cancel them once more: the job of the other machine must not end, but marks that its own page has begun.
     */
    toCancel: (method: string, calibration: string) => (): object => {
      const ext = requireExt();
      if (!isAnother(ext)) return ext;
      const ends = [calibrated, ext].map((laser) => findMethod(laser, `${calibration}.engraving.abandon`));
      return { [method]: () => Promise.all(ends.map((end) => end?.())) };
    },
  };
}
