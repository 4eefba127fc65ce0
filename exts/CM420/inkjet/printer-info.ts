import { nameSet, type ValueOf } from '@/common/value-set';

export const PrinterConnectionStatus = nameSet('DISCONNECTED', 'CONNECTED', 'INITIALIZING');
export type PrinterConnectionStatus = ValueOf<typeof PrinterConnectionStatus>;

/** The state of the inkjet head. */
export interface PrinterInfo {
  status: PrinterConnectionStatus;
  calibrated: boolean;
  /** The ink cartridge is in. */
  tonerInstalled: boolean;
  /** The ink cap lies in its place, off the head. */
  inkCapInPlace: boolean;
  /** The machine can take the cap off and put it on by itself. */
  autoCoverSwitch: boolean;
  /** Ink in percent; undefined while it is not known. */
  cInkQuantity?: number;
  mInkQuantity?: number;
  yInkQuantity?: number;
  kInkQuantity?: number;
  sn: string;
  version: string;
  tonerSN: string;
}

const unknownInk = {
  cInkQuantity: undefined,
  mInkQuantity: undefined,
  yInkQuantity: undefined,
  kInkQuantity: undefined,
} satisfies Partial<PrinterInfo>;

export const cartridgeRemoved: Partial<PrinterInfo> = { tonerInstalled: false, ...unknownInk };
export const printerDisconnected: Partial<PrinterInfo> = { status: 'DISCONNECTED', ...cartridgeRemoved };

export const defaultPrinterInfo = (): PrinterInfo => ({
  status: 'DISCONNECTED',
  calibrated: false,
  tonerInstalled: false,
  inkCapInPlace: false,
  autoCoverSwitch: true,
  ...unknownInk,
  sn: '',
  version: '',
  tonerSN: '',
});

export interface InkLowItem {
  color: 'cyan' | 'magenta' | 'yellow' | 'black' | 'all';
  depleted: boolean;
}

const LOW_PERCENT = 10;
const INKS = [
  ['cyan', 'cInkQuantity'],
  ['magenta', 'mInkQuantity'],
  ['yellow', 'yInkQuantity'],
  ['black', 'kInkQuantity'],
] as const;

/** One item for each colour that runs out, or a single one for all. An unknown quantity is never low. */
export function inkLowItems(info?: Partial<PrinterInfo>): InkLowItem[] {
  const low = INKS.flatMap(([color, field]): InkLowItem[] => {
    const quantity = info?.[field];
    return typeof quantity === 'number' && quantity < LOW_PERCENT
      ? [{ color, depleted: quantity === 0 }]
      : [];
  });
  if (low.length < INKS.length) return low;
  return [{ color: 'all', depleted: low.every(({ depleted }) => depleted) }];
}
