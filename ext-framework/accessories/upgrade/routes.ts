import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { ACCESSORY_FIRMWARE_BOARDS } from '../../firmware/accessory-firmware';
import type { DownloadedFirmware } from '../../firmware/accessory-hooks';
import { dongleRoute, purifierRoute } from '../command/frame';

/** A firmware file for an accessory. */
export interface AccessoryBurn {
  file: DownloadedFirmware;
  /** In bytes: what was installed before this file, and the size of the whole update. */
  offset: number;
  total: number;
  /** Called with the progress of the whole update, from 0 to 1. */
  onProgress: (share: number) => void;
  /** Called right before the machine gets the order to install it. */
  onOrder?: () => void;
}

export type AccessoryUpgradeRoute = 'platform' | 'fileTransfer' | 'passthrough';

/** The accessories that a machine's accessory platform can update, by their content id. */
export const platformAccessoryIds: Readonly<Partial<Record<string, number>>> = {
  'vyx-bigPurifier-firmware': purifierRoute[0],
  'vyx-dongle-firmware': dongleRoute[0],
};

export function chooseAccessoryUpgradeRoute(
  { config }: Pick<DeviceExtBase, 'config'>,
  contentId: string,
): AccessoryUpgradeRoute {
  if (config.useAccessoryPlatformApi === true && platformAccessoryIds[contentId]) return 'platform';
  return config.useAccessoryFileTransferUpgrade === true ? 'fileTransfer' : 'passthrough';
}

type Parameters = Record<string, string>;

export interface AccessoryBurnStrategy {
  logTag: string;
  /** Whether the machine needs its pause before the file is sent. Otherwise after it. */
  warmupBeforeUpload: boolean;
  resolveFilename(file: Pick<DownloadedFirmware, 'name' | 'md5'>): string;
  buildBurnPayload(params: Parameters): { params: Parameters; data?: Parameters };
  /** Whether the machine reports the share of the whole update. Otherwise it is computed from the number of bytes. */
  progressFromDeviceRatio: boolean;
}

/** The two ways that use the machine's own file transfer. */
export const accessoryBurnStrategies = {
  http8080: {
    logTag: 'fw-passthrough',
    warmupBeforeUpload: true,
    resolveFilename: ({ name }) => encodeURIComponent(name),
    buildBurnPayload: (params) => ({ params }),
    progressFromDeviceRatio: false,
  },
  fileTransfer: {
    logTag: 'fw-filetransfer',
    warmupBeforeUpload: false,
    resolveFilename: ({ name, md5 }) => `${md5}.${name.slice(name.lastIndexOf('.') + 1)}`,
    buildBurnPayload: (params) => ({ params, data: params }),
    progressFromDeviceRatio: true,
  },
} as const satisfies Record<string, AccessoryBurnStrategy>;
export type AccessoryBurnMode = keyof typeof accessoryBurnStrategies;

/**
 * The parameters with which the machine installs a file. Boards that are not in the table only need the name of the file.
 */
export function burnParameters(contentId: string, filename: string): Parameters {
  const board = ACCESSORY_FIRMWARE_BOARDS.board.find(({ key }) => key === contentId);
  return dropEmptyValues({ ...board?.data, filename });
}

const dropEmptyValues = (values: Parameters): Parameters =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== ''));

/** The progress of the whole update when one file is installed to `share`. Undefined without sizes. */
export function overallAccessoryProgress(
  share: number,
  fileSize: number,
  offset: number,
  total: number,
): number | undefined {
  if (!Number.isFinite(share) || !(total > 0)) return undefined;
  return (Math.min(Math.max(share, 0), 1) * fileSize + offset) / total;
}
