import { pickFields } from '@/common/plain-data';
import type { ApiOperation } from '@/ext-framework/contract/device-api';
import { isRefusal } from '@/ext-framework/core/errors/order-failures';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import type { PrinterStatus } from '../api/answers';
import type { FilmInfo } from '../film-info';
import type { FilmPrinter } from '../film-printer';
import { pv210CommonRes } from '../pictures/film-pictures';

type AskedPrinter = Pick<
  FilmPrinter,
  | 'apis'
  | 'connector'
  | 'device'
  | 'deviceInfo'
  | 'getDeviceConfig'
  | 'logError'
  | 'off'
  | 'on'
  | 'updateDeviceInfo'
>;
type Bottle = Record<string, unknown>;

const CONNECTED = 'Connected';

const HEADS = ['colorHeadSN', 'whiteHeadSN'] as const;
/** Only asked for over the LAN: the cloud sends them unasked. */
const SWITCHES = [
  'autoKnifeCut',
  'inkInsufficientEventPost',
  'wasteTankEventPost',
  'filmInsufficientEventPost',
  'filmCollectEventPost',
  'tempHumidityEventPost',
] as const;

/** The roaster's entry in the list of accessories. */
const roasterCard = {
  num: '0',
  partsId: '99',
  icon: pv210CommonRes.roaster,
  status: '1',
  name: { nameText: 'device.pv210.shaking_baking_machine' },
};
const cards = { plugged: [roasterCard], none: [] };

/** Sets both values, as the roaster may have been plugged in or removed while the printer was off. */
export const roasterFields = (connectedRoaster: boolean): FilmInfo => ({
  connectedRoaster,
  extPluginData: connectedRoaster ? cards.plugged : cards.none,
});

export const isRoasterConnected = ({ heater }: PrinterStatus) => heater?.connectState === CONNECTED;

/** If a part doesn't answer, the others still count. */
async function read<T extends object>(ext: AskedPrinter, ask: ApiOperation): Promise<Partial<T>> {
  try {
    return (await ask<T>()) ?? {};
  } catch (error) {
    ext.logError('a part of the printer does not tell', error);
    return {};
  }
}

/**
 * If the printer doesn't answer, the `known` value counts, or it stays open whether there is a roaster. A printer without
 * one may refuse the question.
 */
export async function updateRoasterInfo(ext: AskedPrinter, known?: boolean): Promise<void> {
  const { apis } = ext;
  if (!apis) return;
  await askTogether(ext, async () => {
    type Roaster = { connectState?: string | null; heaterSn?: string; firmware?: string };
    try {
      const { connectState, heaterSn = '', firmware = '' } = (await apis.getRoaster<Roaster | null>()) ?? {};
      if (connectState === CONNECTED) return { ...roasterFields(true), heaterSn, roasterFirmware: firmware };
      // An empty answer doesn't mean that there is no roaster: film that it can't take would go into its heat.
      const isKept = typeof connectState !== 'string' && ext.deviceInfo.connectedRoaster === true;
      return { ...roasterFields(isKept), heaterSn: '', roasterFirmware: '' };
    } catch (error) {
      ext.logError('the roaster is not told', error);
      const connectedRoaster = isRefusal(error) ? (ext.deviceInfo.connectedRoaster ?? false) : known;
      return { connectedRoaster, heaterSn: '', roasterFirmware: '' };
    }
  });
}

/** By connection, as several callers ask while a connection begins. */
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
    const heads = await ext.getDeviceConfig({ kv: [...HEADS] });
    const { colorHeadSN, whiteHeadSN } = (heads ?? {}) as FilmInfo;
    return { colorHeadSN, whiteHeadSN };
  });
  if (connector?.isMqttConnected) return;
  await askTogether(ext, async () =>
    pickFields((await ext.getDeviceConfig({ kv: [...SWITCHES] })) ?? {}, SWITCHES),
  );
  await askTogether(ext, async () => {
    const [climate, inkVolume, waterBottle] = await Promise.all([
      read<FilmInfo>(ext, apis.getTempAndhumidity),
      read<Bottle>(ext, apis.getInkBottle),
      read<Bottle>(ext, apis.getWaterBottle),
    ]);
    return { ...climate, inkVolume, waterBottle };
  });
}
