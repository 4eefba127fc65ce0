import { watch } from 'vue';
import { failureText } from '@/common/failure-text';
import type { TipDialogOptions } from '../../contract/app-context';
import type { DeviceExtBase } from '../base/device-ext-base';
import { StepRest } from '../runs/step-rest';

interface MachineQuestion
  extends Pick<TipDialogOptions, 'title' | 'content' | 'positiveText' | 'negativeText'> {
  /** What the machine is to do then. */
  act(): Promise<unknown>;
  /** The user is told by this key when it has not. */
  failure: string;
  /** Not when the user has only left the page, nor for a tap that came before he can have read the question. */
  onRefused?(): void;
  /** Whether what it asks about lasts. Soon after that the question goes: an answer would strike what follows. */
  isDue?(): boolean;
}

const standing = new WeakMap<DeviceExtBase, Set<string>>();

/** Asks the user for a machine, each question once at a time. It goes with the machine; nobody waits for the answer. */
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
