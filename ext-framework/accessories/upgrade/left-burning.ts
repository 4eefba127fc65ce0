import { isRecord, type PlainRecord } from '@/common/records';
import type { FirmwareFile } from '../../contract/firmware';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { accLog, accLogError } from '../accessory-log';

const TAG = 'fw-left';
/** No installation takes longer. */
const LONGEST_MS = 600_000;

type BurntFile = Pick<FirmwareFile, 'id' | 'fileSize'>;

const keyOf = ({ deviceInfo }: DeviceExtBase) => `accessoryBurning:${deviceInfo.snCode ?? ''}`;

/** Notes on the phone that an accessory gets new firmware, from the order until its end is known. */
export async function noteBurning<T>(
  ext: DeviceExtBase,
  { id, fileSize }: BurntFile,
  burn: (onOrder: () => void) => Promise<T>,
): Promise<T> {
  const key = keyOf(ext);
  const onOrder = () => ext.storage.set(key, { id, fileSize, at: Date.now() });
  let result: T | undefined;
  try {
    result = await burn(onOrder);
    return result;
  } finally {
    if (result === true || ext.connected) ext.storage.set(key, null);
  }
}

// A time in the future also counts as recent, as the phone's clock may have been set back.
const isRecent = ({ at }: PlainRecord) => Date.now() - Number(at) <= LONGEST_MS;

/** Whether the accessory may still be installing firmware that nobody has followed since the connection was lost. */
export function isLeftBurning(ext: DeviceExtBase, id: string): boolean {
  const note = ext.storage.get<unknown>(keyOf(ext), null);
  return isRecord(note) && note.id === id && isRecent(note);
}

/**
 * To be called after each connection. The app may have been closed during an installation, or another user may have signed
 * in. A purifier without firmware removes no smoke, so the machine takes no job until the installation is over.
 */
export async function awaitLeftBurning(
  ext: DeviceExtBase,
  follow: (file: BurntFile) => Promise<unknown>,
): Promise<void> {
  const { firmware, storage } = ext;
  const note = storage.get<unknown>(keyOf(ext), null);
  // If the lock is held, the installation is still being followed.
  if (!isRecord(note) || !firmware || firmware.lock.isHeld) return;
  if (!isRecent(note)) return storage.set(keyOf(ext), null);
  const giveBack = firmware.lock.take();
  const file = { id: String(note.id), fileSize: Number(note.fileSize) || 0 };
  accLog(ext, TAG, 'an accessory may still burn', file);
  try {
    await follow(file);
  } catch (error) {
    accLogError(ext, TAG, 'not followed', error);
  } finally {
    giveBack();
  }
}
