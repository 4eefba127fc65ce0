/*
 * Opens a real dialog through `askForMachine` and taps its cancel button twice, with the tap clock
 * held in between. The first tap comes too early to count, so just the second may reach
 * `onRefused`.
 */
import { showDialog } from '@ovd/ui';
import { expect, test, vi } from 'vitest';
import { holdTapClock, touch } from '@/ui/foundation/tap-clock-for-test';
import type { TipDialogOptions } from '../../contract/app-context';
import type { DeviceExtBase } from '../base/device-ext-base';
import { askForMachine } from './machine-question';

/** Shows the dialog as the host does. */
const warning = ({ className, signal, onNegativeClick }: TipDialogOptions) =>
  void showDialog({ className, signal, showCancelButton: true }).catch(onNegativeClick);

test('a tap refuses a question only once the user can have read it', async () => {
  const clock = holdTapClock();
  const ext = { appContext: { dialog: { warning } }, on() {}, off() {} } as unknown as DeviceExtBase;
  const onRefused = vi.fn();
  // Passing `onRefused` also sets the class `ovd-cancel-acts`, which reaches the dialog through
  // `warning`.
  askForMachine(ext, { act: async () => {}, failure: '', onRefused });
  const refuse = await vi.waitUntil(() => document.querySelector('.ovd-dialog__cancel'));
  touch(refuse);
  await clock.read();
  expect(onRefused).not.toHaveBeenCalled();
  touch(refuse);
  await vi.waitFor(() => expect(onRefused).toHaveBeenCalledOnce());
});
