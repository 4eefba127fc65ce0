import { isRecord, type PlainRecord } from '@/common/records';
import type { FirmwareFile } from '../../contract/firmware';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { accLog, accLogError } from '../accessory-log';

const TAG = 'fw-left';
/** No accessory burns for so long. */
const LONGEST_MS = 600_000;

type BurntFile = Pick<FirmwareFile, 'id' | 'fileSize'>;

const keyOf = ({ deviceInfo }: DeviceExtBase) => `accessoryBurning:${deviceInfo.snCode ?? ''}`;

/** Notes on the phone what an accessory burns, from its order on for as long as nobody has seen its end. */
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

// Also one from a later time: the phone's clock may have been set back.
const isRecent = ({ at }: PlainRecord) => Date.now() - Number(at) <= LONGEST_MS;

/** Whether that accessory may still burn, though nobody has followed it since the link was lost. */
export function isLeftBurning(ext: DeviceExtBase, id: string): boolean {
  const note = ext.storage.get<unknown>(keyOf(ext), null);
  return isRecord(note) && note.id === id && isRecent(note);
}

/**
 * Belongs behind each connection. The app may have been closed while the accessory burnt, or somebody else have signed in: a
 * purifier without firmware draws off no smoke, so until it is done the machine takes no job.
 */
export async function awaitLeftBurning(
  ext: DeviceExtBase,
  follow: (file: BurntFile) => Promise<unknown>,
): Promise<void> {
  const { firmware, storage } = ext;
  const note = storage.get<unknown>(keyOf(ext), null);
  // Whoever holds the lock still follows it.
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
