import type { DeviceExtBase } from '../../core/base/device-ext-base';
import type { GuardedRequest, ProcessingExt } from './processing-ext';

/** What every laser has; printers share their controller. */
export function partOf<K extends 'frame' | 'uploadGCode'>(
  ext: ProcessingExt,
  name: K,
): NonNullable<ProcessingExt[K]> {
  const part = ext[name];
  if (part) return part;
  throw { code: 'METHOD_NOT_AVAILABLE', message: `${name} is not available on ${ext.id}` };
}

/**
 * Runs a request behind the model's checks. A refusal fails it: the extension itself only names the check, and
 * whoever pressed the button must not take that for done.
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

/** Settles as the task does, or fails with the text `reason` when the device is lost first. */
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
