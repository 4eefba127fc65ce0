import type { ExtMessageOptions } from '@/ext-framework/core/base/ext-ui';
import type { SabloMaxDevice } from '../device/sablo-max-device';

const hidden = [
  'device.status.taking_picture',
  'device.lr320.take_photo_success',
  'device.lr320.take_photo_fail',
];

/** How many photos a laser takes at the moment without a word to the user. */
const silentPhotos = new WeakMap<SabloMaxDevice, number>();

/** The calibration itself tells how the photo went. */
export async function withoutPhotoMessages<T>(ext: SabloMaxDevice, takePhoto: () => Promise<T>): Promise<T> {
  const count = silentPhotos.get(ext) ?? 0;
  silentPhotos.set(ext, count + 1);
  if (!count) hide(ext);
  try {
    return await takePhoto();
  } finally {
    const left = silentPhotos.get(ext)! - 1;
    silentPhotos.set(ext, left);
    // The extension's own routine lies below.
    if (!left) Reflect.deleteProperty(ext, 'showMessage');
  }
}

function hide(ext: SabloMaxDevice): void {
  const show = ext.showMessage.bind(ext);
  ext.showMessage = (message: ExtMessageOptions) =>
    hidden.includes(message.key ?? '') ? { close() {} } : show(message);
}
