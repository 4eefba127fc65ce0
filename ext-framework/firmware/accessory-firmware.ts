/*
 * Lists the accessory boards whose firmware can be updated, with what is needed to recognise an
 * installed version and to write a new one. The content id links a board to its package. It holds
 * data only, and an id may lack a board: `Dongle` has none here.
 */
import type { ValueOf } from '@/common/value-set';

/** Content ids of the accessories' firmware packages. */
export const AccessoryFirmwareId = {
  AirPump1: 'vyx-airpump1.0-firmware',
  AirPump2: 'vyx-airpump2.0-firmware',
  ExtinguisherBoxV1_5: 'vyx-extinguisherBox-firmware',
  BigPurifier: 'vyx-bigPurifier-firmware',
  Dongle: 'vyx-dongle-firmware',
  BigPurifierBlueModule: 'vyx-bigPurifierBlueModule-firmware',
} as const;
/**
 * Has the name of the object above, so one name serves as value and type. A mistyped `key` in the
 * board list then doesn't compile.
 */
export type AccessoryFirmwareId = ValueOf<typeof AccessoryFirmwareId>;

export interface FirmwareBoard {
  label: string;
  key: AccessoryFirmwareId;
  /**
   * Not unique, even together with `subType`: both boards of the big purifier have 69 and 96. Only
   * `key` tells them apart.
   */
  type: number;
  subType: number;
  /** Finds the build number in the version that the accessory reports. */
  versionMatch: RegExp;
  verifyLength: readonly [number, number];
  maxChunkLength?: number;
  noBootLoaderUpgradeMode?: boolean;
  /** The burn type of the board that is updated together with this one. */
  togetherUpgrade?: string;
  /**
   * `burnType` isn't unique either, as '8' occurs for two boards.
   */
  params: { filename: string; burnType: string };
  /** The parameters for the machine that writes the firmware. All are texts. */
  data: { machine: string; type: string; blockID: string; blockLen: string; offset?: string };
}

/**
 * One pair for all boards. `as const` is needed, as a plain array would be a `number[]`, which
 * doesn't fit the type of the field.
 */
const verifyLength = [2048, 128] as const;
const burn = (burnType: string) => ({ filename: 'mcu_firmware.bin', burnType });

export const ACCESSORY_FIRMWARE_BOARDS: { readonly board: readonly FirmwareBoard[] } = {
  board: [
    {
      label: '智能气泵1.0',
      key: 'vyx-airpump1.0-firmware',
      type: 61,
      subType: 91,
      versionMatch: /40.208\.(\d+)\.3D28/,
      verifyLength,
      params: burn('8'),
      data: { machine: '208', type: '735B', blockID: '3D28', blockLen: '64', offset: '2048' },
    },
    {
      label: '智能气泵2.0',
      key: 'vyx-airpump2.0-firmware',
      type: 64,
      subType: 93,
      versionMatch: /40.210\.(\d+)\.4028/,
      verifyLength,
      maxChunkLength: 24,
      params: burn('6'),
      data: { machine: '210', type: '735D', blockID: '4028', blockLen: '24', offset: '2048' },
    },
    {
      label: '灭火盒子1.5代',
      key: 'vyx-extinguisherBox-firmware',
      type: 50,
      subType: 82,
      versionMatch: /40.203\.(\d+)\.3224/,
      verifyLength,
      noBootLoaderUpgradeMode: true,
      params: burn('7'),
      data: { machine: '203', type: '7352', blockID: '3224', blockLen: '64' },
    },
    {
      label: '大净化器',
      key: 'vyx-bigPurifier-firmware',
      type: 69,
      subType: 96,
      versionMatch: /40.212\.(\d+)\.4528/,
      verifyLength,
      togetherUpgrade: '8',
      params: burn('8'),
      data: { machine: '212', type: '7360', blockID: '4528', offset: '2048', blockLen: '64' },
    },
    {
      label: '大净化器蓝牙模组',
      key: 'vyx-bigPurifierBlueModule-firmware',
      type: 69,
      subType: 96,
      versionMatch: /40.215\.(\d+)\.4837/,
      verifyLength,
      togetherUpgrade: '81',
      params: burn('9'),
      data: { machine: '215', type: '7360', blockID: '4528', offset: '2048', blockLen: '64' },
    },
  ],
};
