import { askAgainIfEmpty } from '@/common/timing';
import { replaceWhole } from '@/common/whole-file';
import { filesOf } from '../../printer-core/phone';
import type { FilmPrinter } from '../film-printer';

type Printer = Pick<FilmPrinter, 'deviceInfo' | 'fileHelper' | 'getDeviceConfig' | 'updateDeviceInfo'>;

/** Another phone may have compensated the nozzles, and over the LAN a printer doesn't report that by itself. */
export async function readNozzleSetting(ext: Printer): Promise<void> {
  const ask = () => ext.getDeviceConfig({ kv: 'isNozzleCompensate' });
  const { isNozzleCompensate } = (await askAgainIfEmpty(ask)) ?? {};
  if (typeof isNozzleCompensate === 'boolean') ext.updateDeviceInfo({ isNozzleCompensate });
}

/**
 * For a print whose parameters were written earlier: without the present setting, nozzles that are known as blocked since
 * then would leave stripes.
 */
export async function renewNozzleSetting(ext: Printer, paramsPath: string): Promise<void> {
  await readNozzleSetting(ext);
  const { isNozzleCompensate } = ext.deviceInfo;
  if (isNozzleCompensate === undefined) return;
  const files = filesOf(ext);
  const params = await files.read2JSON<{ isNozzleCompensate?: boolean }>(paramsPath);
  if (params.isNozzleCompensate === isNozzleCompensate) return;
  await replaceWhole(files, paramsPath, (path) => files.writeJSON(path, { ...params, isNozzleCompensate }));
}
