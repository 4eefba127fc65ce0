import { sleep } from '@/common/timing';
import type { SabloMaxDevice } from '../device/sablo-max-device';

export interface PowerResume {
  /** A power failure has interrupted a job. */
  status?: boolean;
}

/** Another phone may have answered meanwhile. */
const ASK_AGAIN_MS = 5000;

/** Each machine asks once at a time. */
const questions = new WeakMap<SabloMaxDevice, AbortController>();

export const isPowerResumeOpen = (ext: SabloMaxDevice): boolean => questions.has(ext);

/** Asks what becomes of the job that a power failure has interrupted, for as long as the machine has one. */
export function offerPowerResume(ext: SabloMaxDevice): void {
  if (questions.has(ext)) return;
  const question = new AbortController();
  const { signal } = question;
  questions.set(ext, question);
  const answer = (action: 'start' | 'cancel') => {
    ext.apis!.setPowerResume!({ params: { action } }).catch((error) => {
      ext.logError('setPowerResume', error);
      ext.message.error('device.lr320.red_blue_text.operation_failed');
    });
  };
  ext.appContext.dialog.warning({
    title: `${ext.deviceInfo.name ?? ''}: ${ext.formatMsg('device.lr320.power_resume')}`,
    content: 'device.lr320.power_resume_content',
    positiveText: 'device.process.continue',
    negativeText: 'device.lr320.give_up',
    signal,
    onPositiveClick: () => answer('start'),
    // Who only leaves the page gives nothing up: the machine is asked again with the next connection.
    onNegativeClick: (way) => (way === 'cancel' ? answer('cancel') : withdrawPowerResume(ext)),
  });
  void withdrawWhenOver(ext, signal);
}

async function withdrawWhenOver(ext: SabloMaxDevice, signal: AbortSignal): Promise<void> {
  for (;;) {
    await sleep(ASK_AGAIN_MS);
    if (signal.aborted) return;
    const ask = ext.apis?.getPowerResume?.<PowerResume | undefined>({ params: { action: 'query' } });
    const state = await ask?.catch(() => undefined);
    if (state?.status === false && !signal.aborted) withdrawPowerResume(ext);
  }
}

/** Whoever answers, the question is gone at once; a refused answer brings it back. */
export async function answerPowerResume<T>(ext: SabloMaxDevice, send: () => Promise<T>): Promise<T> {
  const wasAsked = questions.has(ext);
  withdrawPowerResume(ext);
  try {
    return await send();
  } catch (error) {
    if (wasAsked && ext.connected) offerPowerResume(ext);
    throw error;
  }
}

/** There is nothing to answer any more, or nobody who would hear it. */
export function withdrawPowerResume(ext: SabloMaxDevice): void {
  const question = questions.get(ext);
  questions.delete(ext);
  question?.abort();
}
