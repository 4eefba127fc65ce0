import { buildInkGuideSummary } from '../checks/ink-messages';
import { readPeripherals } from '../checks/peripherals';
import { findWasteFault, readInkSupply, readMaintenanceTanks } from '../checks/supplies';
import type { UvPrinter } from '../uv-printer';
import { headsOf } from './guide-heads';
import { moisturizingFault } from './moisturizing-liquid';

export type DetectionKey = 'ink' | 'waste' | 'moisturize' | 'filter';

export interface DetectionItem {
  key: DetectionKey;
  pass: boolean;
  /** What is wrong: the key of a text, or for the ink the text itself. */
  blockKey?: string;
}

async function findInkFault(ext: UvPrinter): Promise<string | undefined> {
  const { formatMsg, deviceInfo } = ext;
  const { inkRoad1 = [], inkRoad2 = [] } = await readInkSupply(ext);
  const summary = buildInkGuideSummary(formatMsg, deviceInfo.sku, inkRoad1, inkRoad2);
  // The summary ignores a road without an answer. Here such a road must not count as filled.
  const isTold = headsOf(deviceInfo.sku).every((head) => (head === 1 ? inkRoad1 : inkRoad2).length);
  return summary ?? (isTold ? undefined : 'device.pv220.ink_not_in_place');
}

/** Asks again if nothing is known: the answer may have got lost when the printer connected. */
async function findLiquidFault(ext: UvPrinter): Promise<string | undefined> {
  const { moisturizing, sku } = ext.deviceInfo;
  const tanks = moisturizing ?? (await readMaintenanceTanks(ext)).moisturizing;
  return moisturizingFault(tanks, headsOf(sku));
}

async function findFilterFault(ext: UvPrinter): Promise<string | undefined> {
  const peripherals = await readPeripherals(ext);
  if (!peripherals) return 'device.pv220.device_peripheral_error';
  const { filter } = peripherals;
  return filter === true || filter === 1 ? undefined : 'device.pv220.guide.filter_missing';
}

/** In the order in which the guide shows them. */
const finders: Readonly<Record<DetectionKey, (ext: UvPrinter) => Promise<string | undefined>>> = {
  ink: findInkFault,
  waste: findWasteFault,
  moisturize: findLiquidFault,
  filter: findFilterFault,
};

/** What a printer needs before it is filled with ink for the first time. */
export async function detectSupplies(ext: UvPrinter): Promise<{ items: DetectionItem[]; allPass: boolean }> {
  const items = await Promise.all(
    Object.entries(finders).map(async ([key, find]): Promise<DetectionItem> => {
      const blockKey = await find(ext);
      return { key: key as DetectionKey, pass: !blockKey, ...(blockKey && { blockKey }) };
    }),
  );
  return { items, allPass: items.every(({ pass }) => pass) };
}
