import type { SabloMaxDevice } from '../device/sablo-max-device';

export interface PowerResume {
  /** A power failure has interrupted a job. */
  status?: boolean;
}

/** Asks what becomes of the job that a power failure has interrupted. */
export function offerPowerResume(ext: SabloMaxDevice): void {
  const answer = (action: 'start' | 'cancel') => {
    ext.apis!.setPowerResume!({ params: { action } }).catch((error) => ext.logError('setPowerResume', error));
  };
  ext.appContext.dialog.warning({
    title: 'device.lr320.power_resume',
    content: 'device.lr320.power_resume_content',
    positiveText: 'device.process.continue',
    negativeText: 'device.lr320.give_up',
    onPositiveClick: () => answer('start'),
    onNegativeClick: () => answer('cancel'),
  });
}
