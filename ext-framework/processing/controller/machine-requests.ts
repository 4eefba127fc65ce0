import type { DeviceExtBase } from '../../core/base/device-ext-base';
import type { GuardedRequest, ProcessingExt } from './processing-ext';

/** Gets a part that every laser has. Other machines use the same controller, but may lack the part. */
export function partOf<K extends 'frame' | 'job' | 'uploadGCode'>(
  ext: ProcessingExt,
  name: K,
): NonNullable<ProcessingExt[K]> {
  const part = ext[name];
  if (part) return part;
  throw { code: 'METHOD_NOT_AVAILABLE', message: `${name} is not available on ${ext.id}` };
}

/**
 * Runs a request after the model's checks. Throws when a check refuses: the extension only answers the name of the check,
 * which the caller could take for success.
 */
export async function runGuarded(request: GuardedRequest, onAllowed?: () => void): Promise<void> {
  let refusedBy: string | undefined;
  const answer = await request(
    async (send) => {
      onAllowed?.();
      await send?.();
    },
    (checkName) => {
      refusedBy = checkName;
    },
  );
  if (refusedBy !== undefined) throw { message: '', ...(answer as object), code: -1, key: refusedBy };
}

/** Settles as the task does, but rejects with the text `reason` if the device is disconnected first. */
export async function whileConnected<T>(
  ext: Pick<DeviceExtBase, 'once' | 'off'>,
  reason: string,
  task: () => Promise<T>,
): Promise<T> {
  let onLost!: () => void;
  const lost = new Promise<never>((_, reject) => {
    onLost = () => reject(new Error(reason));
  });
  ext.once('disconnect', onLost);
  try {
    return await Promise.race([lost, task()]);
  } finally {
    ext.off('disconnect', onLost);
  }
}
