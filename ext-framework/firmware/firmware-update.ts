import type { ValueOf } from '@/common/value-set';
import type { AccessoryFirmwareId } from './accessory-firmware';

/** Where the user is in a firmware update. */
export const FirmwareUpdateStep = {
  CHANGE_LOG: 'changeLog',
  /** The user can't postpone the update. */
  CHANGE_LOG_FORCE: 'changeLogForce',
  APP_VERSION_LOW: 'appVersionLow',
  DOWNLOAD: 'download',
  UPLOAD: 'upload',
  /** The device installs. */
  UPDATING: 'updating',
  SUCCESS: 'success',
  FAILED: 'failed',
} as const;
export type FirmwareUpdateStep = ValueOf<typeof FirmwareUpdateStep>;

export const FirmwareFailReason = {
  DOWNLOAD: 'download',
  UPDATE: 'update',
  /** The update could not even begin. */
  DEVICE_NOT_CONNECTED: 'deviceNotConnected',
} as const;
export type FirmwareFailReason = ValueOf<typeof FirmwareFailReason>;

/** Titles in the change log. Other packages are shown by their id. */
export const accessoryFirmwareNames: Readonly<Partial<Record<AccessoryFirmwareId, string>>> = {
  'vyx-airpump1.0-firmware': 'Orvel Aerlo',
  'vyx-airpump2.0-firmware': 'Orvel Aerlo Press',
  'vyx-extinguisherBox-firmware': 'Orvel Flamgard',
  'vyx-bigPurifier-firmware': 'Orvel Wardex™ Ventra',
  'vyx-dongle-firmware': 'Orvel Linkette',
};
