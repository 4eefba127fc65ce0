import { isRecord } from '@/common/records';
import type { Cm420Ext } from './cm420-ext';

const LOG_FILE = 'cm420_device_log.gz';

/** Some firmware puts the file's name among the details. */
export function filenameIn(answer: unknown): string | undefined {
  const { filename, info } = isRecord(answer) ? answer : {};
  const name = filename || (isRecord(info) ? info.filename : undefined);
  return typeof name === 'string' && name ? name : undefined;
}

/** Has the machine pack its log, and downloads the archive to the phone. */
export async function fetchDeviceLog(ext: Cm420Ext): Promise<{ file: File; path: string }> {
  const filename = filenameIn(await ext.apis!.getDeviceLog!());
  if (!filename) throw new Error('[cm420] 设备日志打包未返回 filename');
  const bytes = await ext.apis!.downloadLog!<Blob | undefined>({ params: { filename } });
  if (!bytes?.size) throw new Error('[cm420] 设备日志下载为空');
  const path = `${ext.appDataPath}/${LOG_FILE}`;
  await ext.fileHelper.writeData(path, bytes);
  return { file: new File([bytes], LOG_FILE, { type: 'application/gzip' }), path };
}
