import { watch } from 'vue';
import { createAbortHandle } from '@/common/abort-handle';
import { createRestartableTimeout, withTimeout } from '@/common/timing';
import { abortOnDisconnect } from '../core/base/abort-on-disconnect';
import type { DeviceExtBase } from '../core/base/device-ext-base';

/** The limit for sending the firmware to the machine. */
const UPLOAD_MS = 1_200_000;
/** The limit without progress. A machine that is gone takes no more data, but doesn't say so. */
const STALL_MS = 120_000;
/**
 * The same while the connection is lost, too. Doesn't apply once the machine has the whole file, as it may be checking it.
 */
const LOST_STALL_MS = 10_000;

/** Sends a machine its own firmware. Answers false if the machine has got the file, but has not confirmed it. */
export async function uploadToMachine(
  ext: Pick<DeviceExtBase, 'apis' | 'deviceInfo' | 'isInProcessing' | 'useNewProtocol' | 'logError'>,
  data: Blob,
  onLoaded: (bytes: number) => void,
  limitMs = UPLOAD_MS,
): Promise<boolean> {
  const { signal, cancel } = createAbortHandle();
  const stall = createRestartableTimeout(cancel, STALL_MS);
  let sent = 0;
  const lostStall = createRestartableTimeout(() => {
    if (ext.deviceInfo.connected === false && sent < data.size) cancel();
  }, LOST_STALL_MS);
  const link = abortOnDisconnect(ext);
  link.signal.addEventListener('abort', () => lostStall.start());
  // Old firmware installs a complete file at once. The restart would end a job that has begun meanwhile, so the upload is
  // aborted.
  const stopWatching = watch(
    () => !ext.useNewProtocol && ext.isInProcessing,
    (isAtWork) => {
      if (isAtWork && sent < data.size) cancel();
    },
    { immediate: true, flush: 'sync' },
  );
  const onUploadProgress = ({ loaded = 0 }: { loaded?: number }) => {
    stall.start(true);
    if (link.signal.aborted) lostStall.start(true);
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
    // Old firmware installs a complete file at once, and may restart before it answers.
    const isAnswerLost = !ext.useNewProtocol && sent >= data.size && error instanceof Error;
    if (!isAnswerLost) throw error;
    ext.logError('fm:burn 无应答，转版本比对定成败', error);
    return false;
  } finally {
    stopWatching();
    link.dispose();
    lostStall.stop();
    stall.stop();
  }
}
