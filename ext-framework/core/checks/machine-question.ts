import { watch } from 'vue';
import { failureText } from '@/common/failure-text';
import type { TipDialogOptions } from '../../contract/app-context';
import type { DeviceExtBase } from '../base/device-ext-base';
import { StepRest } from '../runs/step-rest';

interface MachineQuestion
  extends Pick<TipDialogOptions, 'title' | 'content' | 'positiveText' | 'negativeText'> {
  /** What the machine should do if the user agrees. */
  act(): Promise<unknown>;
  /** The message key for the user when that has failed. */
  failure: string;
  /** Called when the user refuses. Not when he only leaves the page, nor for a tap before he can have read the question. */
  onRefused?(): void;
  /**
   * Whether the reason for the question still exists. Soon after it has gone, the question is closed, as an answer would
   * affect what the machine does next.
   */
  isDue?(): boolean;
}

const standing = new WeakMap<DeviceExtBase, Set<string>>();

/**
 * Asks the user something about a machine. The same question is only shown once at a time, and it closes when the machine is
 * disconnected. The caller doesn't wait for the answer.
 */
export function askForMachine(
  ext: DeviceExtBase,
  { act, failure, onRefused, isDue, ...dialog }: MachineQuestion,
): void {
  const own = standing.get(ext) ?? new Set();
  standing.set(ext, own);
  if (own.has(failure)) return;
  own.add(failure);
  const question = new AbortController();
  const rest = new StepRest();
  const close = () => {
    own.delete(failure);
    stopWatching();
    rest.end();
    ext.off('disconnect', leave);
  };
  const leave = () => {
    close();
    question.abort();
  };
  const follow = (isStillDue?: boolean) => (isStillDue ? rest.end() : rest.begin(leave));
  const stopWatching = watch(() => isDue?.(), follow, { flush: 'sync' });
  ext.on('disconnect', leave);
  ext.appContext.dialog.warning({
    ...dialog,
    className: onRefused && 'ovd-cancel-acts',
    signal: question.signal,
    onPositiveClick() {
      close();
      act().catch((error) => {
        ext.logError(failure, failureText(error));
        ext.message.error(failure);
      });
    },
    onNegativeClick(way) {
      close();
      if (way === 'cancel') onRefused?.();
    },
  });
}
