import type { DeviceApis, DeviceRequest } from '../../contract/device-api';

export interface DeviceLog {
  bytes: BlobPart;
  /** Of the archive, where the device names it. */
  name?: string;
}

/** A device that has no room for its log answers all the same, with an empty file. */
function assertFilled(bytes: BlobPart): BlobPart {
  if (!new Blob([bytes]).size) throw new Error('the log of the device is empty');
  return bytes;
}

/** Reads the device's log; over the new protocol the device packs an archive first. */
export async function readDeviceLog(
  apis: DeviceApis,
  useNewProtocol: boolean,
  onProgress?: (fraction: number) => void,
): Promise<DeviceLog> {
  if (!useNewProtocol) return { bytes: assertFilled(await apis.exportLog<BlobPart>()) };
  const { filename } = await apis.log!<{ filename: string }>();
  const onDownloadProgress: DeviceRequest['onDownloadProgress'] = ({ progress }) => {
    if (typeof progress === 'number') onProgress?.(progress);
  };
  const bytes = await apis.exportLog<BlobPart>({ params: { filename }, onDownloadProgress });
  return { bytes: assertFilled(bytes), name: filename.split('/').at(-1) };
}
