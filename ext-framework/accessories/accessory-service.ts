import type { ValueOf } from '@/common/value-set';
import type { FirmwareCheckResult } from '../contract/firmware';
import type { AccessoryFirmwareHooks } from '../firmware/accessory-hooks';
import type { PurifierWatch } from './purifier/purifier-watch';

/** The connection state of an accessory in a list. */
export const AccessoryConnectStatus = {
  DEFAULT: 'default',
  PENDING: 'pending',
  FAIL: 'fail',
  SUCCESS: 'success',
} as const;
export type AccessoryConnectStatus = ValueOf<typeof AccessoryConnectStatus>;

/** One accessory as the machine's dongle lists it. */
export interface AccessoryEntry {
  /** MAC address. */
  id: string;
  infoKey?: string;
  connectedStatus?: string;
  [field: string]: unknown;
}

/** The air purifier as the pages show it: its entry in the dongle's list and what it reports itself. */
export interface PurifierRecord extends Partial<AccessoryEntry> {
  purifierVersion?: string;
  /** "A0" off, "A1" to "A4" fixed levels, "C0" automatic. */
  purifierGear?: string;
  /** The level that automatic work starts from. */
  defaultPurifierGear?: number;
  exception?: string | null;
  cartridgeLifeList?: (number | undefined)[];
  snCode?: string | null;
}

/** The commands that reach the accessories through the machine. */
export interface AccessoryCommands {
  /** Answers with the dongle's own text, which begins with "OK" when it takes the command. */
  setConnect(mac: string): Promise<unknown>;
  deletePart(mac: string): Promise<unknown>;
  /** The linked accessories. */
  getConnectedList(): Promise<AccessoryEntry[]>;
  /** The accessories that the scan has found. */
  getPartList(): Promise<AccessoryEntry[]>;
  setBluetoothScanOn(): Promise<unknown>;
  setBluetoothScanOff(): Promise<unknown>;
  getPurifierInfo(): Promise<PurifierRecord>;
  setPurifierGear(gear: string): Promise<unknown>;
  /** How long the purifier runs on after a job. */
  smokingAccFan(seconds: number): Promise<void>;
}

export interface AccessoryUpdateStatus {
  step: string;
  progress?: number;
  error: string;
}

/** Installed by the models whose machine can carry accessories. */
export interface AccessoryService {
  accessInfo: AccessoryCommands;
  purifier: PurifierWatch;
  /** The commands that start and stop the purifier with a job. */
  getAccessoriesGcode(): Promise<{ head: string; tail: string }>;
  firmwareHooks: AccessoryFirmwareHooks;
  firmwareUpgrade: {
    check(): Promise<Partial<FirmwareCheckResult>>;
    start(): Promise<unknown>;
    status(): AccessoryUpdateStatus | Promise<AccessoryUpdateStatus>;
  };
}
