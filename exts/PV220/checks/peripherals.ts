import { askUntilTold } from '@/common/timing';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import type { PalletKind } from '../model/hardware';
import type { UvPrinter } from '../uv-printer';

export interface Peripherals {
  lid?: unknown;
  /** Null in a printer without any. */
  doors?: { type?: number; status?: unknown }[] | null;
  pallet?: unknown;
  filter?: unknown;
}

/** Firmware says yes and no by truth values or by numbers; anything else says nothing. */
export function readFlag(value: unknown): boolean | undefined {
  if (value === true || value === 1) return true;
  return value === false || value === 0 ? false : undefined;
}

/** Nothing when the printer doesn't tell. */
export const readPeripherals = async (
  ext: Pick<UvPrinter, 'apis' | 'logError'>,
): Promise<Peripherals | undefined> => {
  try {
    // For one lost answer an open door would pass for closed.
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

/** What the app knows of the lid, and of the plate below it, may be from before the link was lost the last time. */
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

/** True while it is open; nothing while it isn't known. */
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

/** Somebody may have his hands in the printer, below its closed lid: a door that isn't told to be shut may be open. */
export async function isWithinReach(ext: Pick<UvPrinter, 'apis' | 'logError'>): Promise<boolean> {
  const { doors } = (await readPeripherals(ext)) ?? {};
  return doors !== null && !doors?.every(({ status }) => readFlag(status) === false);
}

/** The large plate reaches out of both. */
export function areDoorsOpen(peripherals: Peripherals): boolean {
  const { front, rear } = readDoors(peripherals);
  return front === true && rear === true;
}
