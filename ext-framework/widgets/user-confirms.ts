import { showDialog } from '@ovd/ui';
import { abortWhen } from '../core/base/abort-on-disconnect';
import type { DeviceExtBase } from '../core/base/device-ext-base';

type Question = Parameters<typeof showDialog>[0];

/** Asks for a yes. A dialog that goes away by itself is a no. */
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

/** For what has the user reach in: the question goes when another phone's job begins, or would begin unheard. */
export async function userConfirmsAtRest(ext: DeviceExtBase, question: Question): Promise<boolean> {
  const rest = abortWhen(() => ext.isInUse || ext.deviceInfo.connected === false);
  if (question.signal?.aborted) rest.cancel();
  question.signal?.addEventListener('abort', rest.cancel, { once: true });
  const isConfirmed = await userConfirms({ ...question, signal: rest.signal });
  rest.dispose();
  if (ext.isInUse) ext.message.info('device.process.device_is_working');
  return isConfirmed;
}
