import { isRecord } from '@/common/records';
import { AccessoryFirmwareId } from '@/ext-framework/firmware/accessory-firmware';
import type { PackageVersion } from '@/ext-framework/firmware/package-versions';
import { toHours, versionOf } from '../../LR310/wire/answers';
import { type FennowInfo, normaliseConfig } from '../device/fennow-info';
import { laserHeadTable } from '../heads/head-table';

type Answer = Record<string, unknown>;

const recordOf = (value: unknown): Answer => (isRecord(value) ? value : {});

/** The machine's own name for the version of an extinguisher box. */
const EXTINGUISHER_VERSION = 'extinguisher_app';
/** The machine's own package is installed under this id, whichever app asks for it. */
const MACHINE_PACKAGE = 'Orvel-fennow-max-firmware';

/** What the machine runs; `contentId` is the package that the app looks for. */
export function mapFirmwareInfo(firmware: unknown, contentId: string): Answer {
  if (!isRecord(firmware)) return {};
  const version = versionOf(firmware);
  const { airassist_app: pump, airassistV2_app: secondPump } = recordOf(firmware.accessories);
  const accessoriesFirmware: PackageVersion[] = [{ contentId, contentVersion: version }];
  if (typeof pump === 'string' && pump) {
    accessoriesFirmware.push({ contentId: AccessoryFirmwareId.AirPump1, contentVersion: pump });
  }
  return {
    ...(version && { version }),
    ...(firmware.version !== undefined && { versionObj: firmware.version }),
    accessoriesFirmware,
    airPumpV2: Boolean(secondPump),
    airPumpV2Firmware: secondPump,
  };
}

/** One address for each port. */
const mapAddresses = (ip: Answer): Answer => ({
  ip: ip['wlan0-ip'],
  usbIp: ip['usb0-ip'],
  ethIp: ip['eth0-0-ip'],
});

export const mapMachineInfo =
  (contentId: string, { isOld = false } = {}) =>
  (answer: Answer = {}): Answer => {
    const { firmware, deviceName, sn, mac, deviceCode, machineSubType, laserPower = 0, ble, wlan } = answer;
    if (!firmware) return {};
    return {
      deviceName,
      ...(deviceName !== undefined && { name: deviceName }),
      ...(isOld && { version: '', versionObj: undefined }),
      ...mapFirmwareInfo(firmware, contentId),
      ...mapAddresses(recordOf(answer.ip)),
      snCode: sn,
      mac,
      deviceCode,
      machineSubType,
      power: laserPower,
      ble,
      wlan,
    };
  };

export function mapStatistics(answer: Answer = {}): Answer {
  const { hotPlugNumLaser10W, hotPlugNumLaser20W, numOfflineWorking, numOnlineWorking } = answer;
  return {
    hotPlugNumLaser10W,
    hotPlugNumLaser20W,
    workTime: toHours(answer.timeModeWorking),
    standByTime: toHours(answer.timeSystemWork),
    workTimes: (Number(numOfflineWorking) || 0) + (Number(numOnlineWorking) || 0),
  };
}

/** The versions of the machine and its accessories. */
export function firmwarePackageList(answer?: Answer): PackageVersion[] {
  // Without an answer, the machine is asked again.
  if (!answer) throw false;
  const firmware = 'firmware' in answer ? recordOf(answer.firmware) : answer;
  const accessories = recordOf(firmware.accessories);
  const known: [contentId: string, version: unknown][] = [
    [AccessoryFirmwareId.AirPump1, accessories.airassist_app],
    [AccessoryFirmwareId.AirPump2, accessories.airassistV2_app],
    [AccessoryFirmwareId.ExtinguisherBoxV1_5, accessories[EXTINGUISHER_VERSION]],
  ];
  return [
    { contentId: MACHINE_PACKAGE, contentVersion: versionOf(firmware) },
    ...known.flatMap(([contentId, version]) =>
      version ? [{ contentId, contentVersion: String(version) }] : [],
    ),
  ];
}

/** What the cloud has last heard from the machine. */
export const mapAllDeviceInfo =
  (contentId: string) =>
  (answer: Answer): { deviceInfo?: FennowInfo } => {
    const attribute = recordOf(recordOf(answer).attribute);
    const { info } = recordOf(attribute['/device/info']);
    if (!isRecord(info)) {
      console.error('getAllDeviceInfo: missing /device/info in attribute');
      return {};
    }
    const { info: config } = recordOf(attribute['/device/config']);
    const { firmware, sn, deviceName, ip } = info;
    return {
      deviceInfo: {
        ...info,
        ...mapFirmwareInfo(firmware, contentId),
        ...(isRecord(ip) && mapAddresses(ip)),
        ...(isRecord(config) && normaliseConfig(config)),
        ...(sn !== undefined && { snCode: String(sn) }),
        ...(deviceName !== undefined && { name: String(deviceName) }),
      },
    };
  };

interface Network {
  ssid: string;
  level: number;
}

/** Each network once, with its strongest signal, in the order in which they were found. */
export function readNetworks(networks: Network[] = []): Network[] {
  const strongest = new Map<string, Network>();
  for (const network of networks) {
    const known = strongest.get(network.ssid);
    // Hidden networks have no name.
    if (network.ssid && (!known || network.level > known.level)) strongest.set(network.ssid, network);
  }
  return [...strongest.values()];
}

// Parts of the machine. A part that doesn't answer keeps its known state.

const isOn = (state: unknown) => state === 'on';

export const readState =
  (field: string) =>
  ({ state }: Answer = {}): Answer =>
    state === undefined ? {} : { [field]: isOn(state) };

const readFan = ({ exist }: Answer = {}): Answer => (exist === undefined ? {} : { smokingFan: exist });

const readRiser = ({ state, door }: Answer = {}): Answer => ({
  ...(state !== undefined && { heightenStatus: isOn(state) }),
  ...(door !== undefined && { heightenDoorStatus: isOn(door) }),
});

/** The parts that `connectInfo` asks for, in both protocols. */
export const partReads = [
  ['heighten', readRiser],
  ['gap', readState('gapCover')],
  ['machine_lock', readState('usbKeyIsLock')],
  ['smoking_fan', readFan],
  ['ext_purifier', readState('purifierStatus')],
  ['drawer', readState('drawerStatus')],
] as const;

export const readHoming = ({ state }: Answer = {}): Answer =>
  state === undefined ? {} : { isHoming: state === 1 };

export const readTaskId = ({ taskId }: Answer = {}): Answer => ({ taskId });

export const readHeadPower = ({ driving }: Answer = {}): Answer => ({
  headPower: laserHeadTable[Number(driving)]?.power,
});

/** Machines answer a write with nothing, or with a result. */
export const isWritten = (answer: unknown): boolean =>
  !isRecord(answer) || Object.keys(answer).length === 0 || Boolean(answer.success);
