import { createAbortHandle } from '@/common/abort-handle';
import { createRestartableTimeout, withTimeout } from '@/common/timing';
import type { DeviceExtBase } from '../core/base/device-ext-base';

const UPLOAD_MS = 1_200_000;
/** A machine that is gone takes nothing more, and does not say so. */
const STALL_MS = 120_000;

/** Sends a machine its own firmware, and settles when it has it: false when it has not said so. */
export async function uploadToMachine(
  ext: Pick<DeviceExtBase, 'apis' | 'useNewProtocol' | 'logError'>,
  data: Blob,
  onLoaded: (bytes: number) => void,
  limitMs = UPLOAD_MS,
): Promise<boolean> {
  const { signal, cancel } = createAbortHandle();
  const stall = createRestartableTimeout(cancel, STALL_MS);
  let sent = 0;
  const onUploadProgress = ({ loaded = 0 }: { loaded?: number }) => {
    stall.start(true);
    sent = loaded;
    onLoaded(loaded);
  };
  stall.start();
  try {
    const sending = ext.apis!.updateFirmware!({ data, signal, onUploadProgress });
    await withTimeout(sending, limitMs, new Error(`timeout ${limitMs / 60_000} mins`));
    return true;
  } catch (error) {
    cancel();
    // Old firmware burns what is whole, and may restart before it answers.
    const isAnswerLost = !ext.useNewProtocol && sent >= data.size && error instanceof Error;
    if (!isAnswerLost) throw error;
    ext.logError('fm:burn 无应答，转版本比对定成败', error);
    return false;
  } finally {
    stall.stop();
  }
}
