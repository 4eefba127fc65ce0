import { showDialog } from '@ovd/ui';
import { abortWhen } from '../core/base/abort-on-disconnect';
import type { DeviceExtBase } from '../core/base/device-ext-base';

type Question = Parameters<typeof showDialog>[0];

/** Asks the user for a yes. If the dialog closes without an answer, that counts as a no. */
export function userConfirms(question: Question): Promise<boolean> {
  return showDialog({
    showCancelButton: true,
    buttonDirection: 'horizontal',
    gauss: true,
    ...question,
  }).then(
    () => true,
    () => false,
  );
}

/**
 * For questions that ask the user to reach into the machine. The question closes when another phone's job begins, and
 * without a connection, as a job could begin unnoticed then.
 */
export async function userConfirmsAtRest(ext: DeviceExtBase, question: Question): Promise<boolean> {
  const rest = abortWhen(() => ext.isInUse || ext.deviceInfo.connected === false);
  if (question.signal?.aborted) rest.cancel();
  question.signal?.addEventListener('abort', rest.cancel, { once: true });
  const isConfirmed = await userConfirms({ ...question, signal: rest.signal });
  rest.dispose();
  if (ext.isInUse) ext.message.info('device.process.device_is_working');
  return isConfirmed;
}
