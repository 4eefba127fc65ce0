/*
 * Wraps the callbacks of one `StoreUploader` upload in a promise, with a new uploader for each
 * file.
 */
import { StoreUploader } from '@/common/cloud-upload/store-uploader';
import type { SabloMaxDevice } from './sablo-max-device';

interface StorePlace {
  scene: string;
  appKey: string;
  path: string;
}

/** Puts a file into the maker's store and answers its public address. */
export function storeFile(
  { appContext: { utils }, logger }: Pick<SabloMaxDevice, 'appContext' | 'logger'>,
  file: Blob,
  { scene, appKey, path }: StorePlace,
): Promise<string> {
  const uploader = new StoreUploader(utils.getVYXStorage(), {
    addresses: utils.objectStores,
    checksSize: true,
    givesReadAddress: true,
    logger,
  });
  return new Promise((onSuccess, onError) => {
    // The upload's own promise is dropped: the result and failures arrive through the two
    // callbacks.
    void uploader.uploadWithAppKey(scene, file, path, appKey, { callback: { onSuccess, onError } });
  });
}
