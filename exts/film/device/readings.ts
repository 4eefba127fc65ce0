import type { ApiOperation } from '@/ext-framework/contract/device-api';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import type { PrinterStatus } from '../api/answers';
import type { FilmInfo } from '../film-info';
import type { FilmPrinter } from '../film-printer';

type AskedPrinter = Pick<
  FilmPrinter,
  'apis' | 'connector' | 'device' | 'getDeviceConfig' | 'logError' | 'off' | 'on' | 'updateDeviceInfo'
>;
type Bottle = Record<string, unknown>;

const CONNECTED = 'Connected';

export const isRoasterConnected = ({ heater }: PrinterStatus) => heater?.connectState === CONNECTED;

/** A part that doesn't tell counts as one that has nothing to tell. */
async function read<T extends object>(ext: AskedPrinter, ask: ApiOperation): Promise<Partial<T>> {
  try {
    return (await ask<T>()) ?? {};
  } catch (error) {
    ext.logError('a part of the printer does not tell', error);
    return {};
  }
}

export async function updateRoasterInfo(ext: AskedPrinter): Promise<void> {
  const { apis } = ext;
  if (!apis) return;
  await askTogether(ext, async () => {
    type Roaster = { connectState: string; heaterSn: string; firmware: string };
    const { connectState, heaterSn = '', firmware = '' } = await read<Roaster>(ext, apis.getRoaster);
    return connectState === CONNECTED
      ? { connectedRoaster: true, heaterSn, roasterFirmware: firmware }
      : { connectedRoaster: false, heaterSn: '', roasterFirmware: '' };
  });
}

/** By connection, whose begin asks several times. */
const asked = new WeakMap<object, Promise<void>>();

export function updateWorkingInfo(ext: AskedPrinter): Promise<void> {
  const { device } = ext;
  if (!device) return Promise.resolve();
  const answer = asked.get(device) ?? readWorkingInfo(ext).finally(() => asked.delete(device));
  asked.set(device, answer);
  return answer;
}

/** Through the cloud, heads and bottles come with the printer's reports. */
async function readWorkingInfo(ext: AskedPrinter): Promise<void> {
  const { apis, connector } = ext;
  if (!apis) return;
  await updateRoasterInfo(ext);
  await askTogether(ext, async () => {
    const heads = await ext.getDeviceConfig({ kv: ['colorHeadSN', 'whiteHeadSN'] });
    const { colorHeadSN, whiteHeadSN } = (heads ?? {}) as FilmInfo;
    return { colorHeadSN, whiteHeadSN };
  });
  if (connector?.isMqttConnected) return;
  await askTogether(ext, async () => {
    const [climate, inkVolume, waterBottle] = await Promise.all([
      read<FilmInfo>(ext, apis.getTempAndhumidity),
      read<Bottle>(ext, apis.getInkBottle),
      read<Bottle>(ext, apis.getWaterBottle),
    ]);
    return { ...climate, inkVolume, waterBottle };
  });
}
