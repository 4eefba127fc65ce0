import { BusinessError } from '@/common/business-error';
import type { Ext } from '@/ext-framework/contract/ext';
import { findMethod, requireExt } from '@/main/device-src-bridge/core/device-access';
import { CANCELLED } from '../core/errors';

/**
 * Finds the machine for each call with which the native screens lead a calibration. The first call may mean any machine, the
 * later ones only the same.
 */
export function calibratedMachine() {
  /** The machine whose calibration was started last. */
  let calibrated: Ext | undefined;

  /** For steps that may start a calibration. */
  function toCalibrate(): Ext {
    calibrated = requireExt();
    return calibrated;
  }

  const isAnother = (ext: Ext) => calibrated !== undefined && calibrated.instanceId !== ext.instanceId;

  /**
   * For steps that store or move something: values that were read off the marks of one laser would spoil the jobs of
   * another.
   */
  function toStore(): Ext {
    const ext = requireExt();
    if (!isAnother(ext)) return ext;
    throw new BusinessError(CANCELLED, 'another device has become the active one');
  }

  return {
    toCalibrate,
    toStore,

    /** The same for steps whose answer tells whether they have stored anything. For another machine the answer is false. */
    toTryStoring: (method: string) => (): object => {
      const ext = requireExt();
      return isAnother(ext) ? { [method]: () => false } : ext;
    },

    /**
     * For a step that is started and ended by the same call. After the user has turned to another laser, the call would
     * start it there.
     */
    toToggle(): Ext {
      toStore();
      return toCalibrate();
    },

    /**
     * For a cancel. When the user turns to another machine, the marks are ended, and the closing screen may cancel once
     * more. This must not end the other machine's job, but only marks that its own page has started.
     */
    toCancel: (method: string, calibration: string) => (): object => {
      const ext = requireExt();
      if (!isAnother(ext)) return ext;
      const ends = [calibrated, ext].map((laser) => findMethod(laser, `${calibration}.engraving.abandon`));
      return { [method]: () => Promise.all(ends.map((end) => end?.())) };
    },
  };
}
