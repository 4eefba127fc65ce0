/*
 * Turns raw answers of the machine into the fields that the app works with. The readers go through
 * fieldsOf, which makes an empty record of anything else, so a missing answer gives missing fields
 * or defaults instead of an exception. The traits at the end do the same for the reports kept in
 * the cloud, which they look up by path and merge into one device info.
 */
import { isRecord, type PlainRecord } from '@/common/records';
import { type CloudReportTraits, packageVersionOf, UNKNOWN_VERSION } from '../../cloud-reports/cloud-frames';
import { idleStates } from '../states';

export const fieldsOf = (value: unknown): PlainRecord => (isRecord(value) ? value : {});
export const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
/**
 * An empty `version` still wins over `package_version`, as only null and undefined fall through.
 */
const versionIn = (firmware: unknown) => {
  const { version, package_version: packageVersion } = fieldsOf(firmware);
  return version ?? packageVersion;
};

/**
 * The derived fields follow the spread, so they replace fields of the same name at the top level.
 */
export const readMachineInfo = (info: unknown) => ({
  ...fieldsOf(info),
  version: versionIn(fieldsOf(info).firmware),
  snCode: fieldsOf(info).sn,
});

/**
 * Text that doesn't begin with a number counts as 0.
 */
const secondsOf = (value: unknown) => Number.parseInt(String(value), 10) || 0;
/**
 * Rounds to tenths of an hour: 5400 seconds give 5400 / 360 = 15, and 15 / 10 = 1.5.
 */
const hoursOf = (value: unknown) => Math.round(secondsOf(value) / 360) / 10;

/** Times in hours, except `workTimeSeconds`, and the time of the present job, which is passed on as the machine tells it. */
export function readStatistics(answer: unknown) {
  const { standbyTime, totalTime, singleTime, count } = fieldsOf(answer);
  return {
    workTimeSeconds: secondsOf(totalTime),
    workTime: hoursOf(totalTime),
    standByTime: hoursOf(standbyTime),
    singleTime,
    workTimes: count,
  };
}

export const readConfigs = (answer: unknown) => {
  const configs = fieldsOf(answer);
  return { ...configs, fillLight: configs.fillLightBrightness || 0 };
};

export const readInkjetInfo = (answer: unknown) => {
  const { Calibrated: calibrated, SN: sn, Version: version, TonerSN: tonerSN } = fieldsOf(answer);
  return { calibrated, sn, version, tonerSN };
};

/**
 * Rounds down, so 0.6 becomes 0. Undefined keeps an ink that isn't told apart from one that is
 * used up.
 */
const quantityOf = (value: unknown) => (typeof value === 'number' ? Math.floor(value) : undefined);

export const readInk = (answer: unknown) => {
  const { C, M, Y, K } = fieldsOf(answer);
  return {
    cInkQuantity: quantityOf(C),
    mInkQuantity: quantityOf(M),
    yInkQuantity: quantityOf(Y),
    kInkQuantity: quantityOf(K),
  };
};

/** Reads a status as 1 or 0 into a field of the given name; undefined when the machine doesn't tell it. */
export const readStatusAs = (name: string) => (answer: unknown) => {
  // 0 and false are real answers, so the untold values are sorted out before the test for truth.
  const { status } = fieldsOf(answer);
  return status === undefined || status === null || status === '' ? {} : { [name]: status ? 1 : 0 };
};

// The last reports in the cloud, each under the path at which the machine would answer it.

const at = (reports: PlainRecord, path: string) => fieldsOf(reports[`/v1/${path}`]);

/**
 * Has to name the fields that partsIn can add: versionOf takes any other field as a sign that the
 * machine info itself is there.
 */
const PARTS = ['wlan', 'ip', 'ble', 'laserHeadInfo', 'lidState', 'palletState'];

/**
 * A part that isn't told is left out altogether, as spreading false or undefined adds nothing. The
 * lid and the pallet are tested by type, so that a state of false is kept.
 */
function partsIn(reports: PlainRecord): PlainRecord {
  const wlan = reports['/v1/platform/wifi/info'];
  const ble = reports['/v1/platform/ble/info'];
  const laserHeadInfo = reports['/v1/project/laser-head/info'];
  const { ipAddress } = fieldsOf(wlan);
  const { state: lidState } = at(reports, 'project/peripheral/lid');
  const { state: palletState } = at(reports, 'project/peripheral/pallet');
  return {
    ...(wlan !== undefined && { wlan }),
    ...(typeof ipAddress === 'string' && ipAddress && { ip: ipAddress }),
    ...(ble !== undefined && { ble }),
    ...(laserHeadInfo !== undefined && { laserHeadInfo }),
    ...(typeof lidState === 'boolean' && { lidState }),
    ...(typeof palletState === 'boolean' && { palletState }),
  };
}

export const cm420Traits: CloudReportTraits = {
  readFrames(reports) {
    const info = reports['/v1/platform/device/machine-info'];
    const parts = partsIn(reports);
    // Without machine info or a single part, the device info is undefined rather than an empty
    // record.
    const isTold = isRecord(info) || Object.keys(parts).length > 0;
    const { mode } = at(reports, 'platform/device/state');
    return {
      deviceInfo: isTold ? { ...fieldsOf(info), ...parts } : undefined,
      statusInfo: typeof mode === 'string' ? { workStatus: mode } : undefined,
    };
  },
  // Parts alone, such as { ble }, don't make the version unknown: unless packageVersionOf finds
  // one, it stays undefined until some machine info arrives.
  versionOf(info) {
    if (typeof info.version === 'string' && info.version) return info.version;
    const isMachineInfo = Object.keys(info).some((field) => !PARTS.includes(field));
    return packageVersionOf(info) ?? (isMachineInfo ? UNKNOWN_VERSION : undefined);
  },
  configField: 'config',
  freeStates: idleStates,
  updatableStates: ['Upgrade', 'Error'],
};
