import { askUntilTold } from '@/common/timing';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import type { PalletKind } from '../model/hardware';
import type { UvPrinter } from '../uv-printer';

export interface Peripherals {
  lid?: unknown;
  /** Null in a printer without doors. */
  doors?: { type?: number; status?: unknown }[] | null;
  pallet?: unknown;
  filter?: unknown;
}

/** Firmware reports yes and no as booleans or as numbers. Any other value tells nothing. */
export function readFlag(value: unknown): boolean | undefined {
  if (value === true || value === 1) return true;
  return value === false || value === 0 ? false : undefined;
}

/** Nothing when the printer doesn't tell. */
export const readPeripherals = async (
  ext: Pick<UvPrinter, 'apis' | 'logError'>,
): Promise<Peripherals | undefined> => {
  try {
    // After a single lost answer an open door would pass for a closed one.
    return await askUntilTold(() => ext.apis!.getPeripheralStatus<Peripherals | undefined>());
  } catch (error) {
    ext.logError('[pv220] getPeripheralStatus failed', error);
    return undefined;
  }
};

export type LidPrinter = Pick<
  UvPrinter,
  'apis' | 'device' | 'deviceInfo' | 'logError' | 'off' | 'on' | 'updateDeviceInfo'
>;

/** Asks the printer for its lid and plate, as what the app knows may be from before a loss of the link. */
export async function updateLid(ext: LidPrinter): Promise<void> {
  await askTogether(ext, async () => {
    const { lid: told, pallet } = (await readPeripherals(ext)) ?? {};
    const lid = readFlag(told);
    return {
      ...(lid !== undefined && { lid }),
      ...(typeof pallet === 'number' && { pallet: pallet as PalletKind }),
    };
  });
}

/** True means open, null unknown. */
export interface DoorStatus {
  front: boolean | null;
  rear: boolean | null;
  lid: boolean | null;
}

export const unknownDoors: DoorStatus = { front: null, rear: null, lid: null };

const FRONT = 1;
const REAR = 2;

const openOrNot = (value: unknown): boolean | null => readFlag(value) ?? null;

export function readDoors({ doors, lid }: Peripherals): DoorStatus {
  const statusOf = (type: number) => openOrNot(doors?.find((door) => door.type === type)?.status);
  return { front: statusOf(FRONT), rear: statusOf(REAR), lid: openOrNot(lid) };
}

/**
 * Whether somebody may have his hands in the printer although its lid is closed: a door that isn't reported as shut may be
 * open.
 */
export async function isWithinReach(ext: Pick<UvPrinter, 'apis' | 'logError'>): Promise<boolean> {
  const { doors } = (await readPeripherals(ext)) ?? {};
  return doors !== null && !doors?.every(({ status }) => readFlag(status) === false);
}

/** Both doors must be open for the large plate, which reaches out of them. */
export function areDoorsOpen(peripherals: Peripherals): boolean {
  const { front, rear } = readDoors(peripherals);
  return front === true && rear === true;
}
