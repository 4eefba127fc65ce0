import type { DeviceApis, DeviceRequest } from '../../contract/device-api';

export interface DeviceLog {
  bytes: BlobPart;
  /** The name of the archive, if the device sends one. */
  name?: string;
}

/** A device without room for its log still answers, with an empty file. */
function assertFilled(bytes: BlobPart): BlobPart {
  if (!new Blob([bytes]).size) throw new Error('the log of the device is empty');
  return bytes;
}

/** Reads the device's log. With the new protocol the device has to pack an archive first. */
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
