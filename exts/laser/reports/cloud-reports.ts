import { isRecord } from '@/common/records';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { handleSocketInfo } from './lan-reports';
import { parseStatusControllerModule } from './work-reports';

/** What a machine reports through the cloud, under the topic `url`. */
export interface CloudMessage {
  url?: string;
  data?: DeviceReport;
}

type TopicHandler = (ext: SabloMaxDevice, report: DeviceReport) => void;

const STATUS = 'STATUS_CONTROLLER';

const fieldsOf = (info: unknown) => (info ?? {}) as DeviceInfo;

const onInfo: TopicHandler = (ext, { info }) => {
  if (!isRecord(info)) return;
  ext.deviceInfo = ext.handleDeviceInfo(ext.utils.convertLightFromeConfig(info));
};

const onAlarm: TopicHandler = (ext, { level = 'error', module = '', type = '', info = '' }) => {
  handleSocketInfo(ext, { level, module, type, info });
};

const topics: Readonly<Record<string, TopicHandler>> = {
  '/device/config': onInfo,
  '/device/info': onInfo,
  '/work/mode': (ext, { level, info }) => {
    const mode = String(fieldsOf(info).mode ?? '').trim();
    if (mode) {
      const report = { level, module: STATUS, type: 'MODE_CHANGE', info: { ...fieldsOf(info), mode } };
      parseStatusControllerModule(ext, report);
    }
  },
  '/device/status': (ext, { level, type = '', info = {} }) =>
    parseStatusControllerModule(ext, { level, module: STATUS, type, info }),
  '/machine_lock/status': (ext, { type }) => {
    ext.deviceInfo = { UsbKeyLockStatus: type === 'CLOSE' };
  },
  '/gap/status': (ext, { type }) => {
    ext.deviceInfo = { gapClose: type === 'CLOSE' };
  },
  '/camera/value': (ext, { info }) => {
    ext.deviceInfo = { globalOffsetZ: Number(fieldsOf(info).globalOffsetZ ?? 0) };
  },
  '/laser_head/value': (ext, { info }) => {
    const z = Number(fieldsOf(info).z);
    if (!Number.isFinite(z)) return;
    const thickness = Math.max(0, Math.round((z - ext.config.PLANE_LOW_LIMIT) * 10) / 10);
    ext.deviceInfo = { thickness };
    ext.emit('LASER_HEAD_MODE_CHANGE', { info });
    ext.emitExtMsg('ext:laserHead:z', { z, thickness });
  },
  '/laser_head/status': (ext, { type }) => {
    ext.deviceInfo = { focusSuccess: type === 'MOTION_MOVE_FINISHED' };
  },
  '/boards/alarm': onAlarm,
  '/camera/alarm': onAlarm,
  '/u_axis/alarm': onAlarm,
  '/z_axis/alarm': onAlarm,
  '/gyro/alarm': onAlarm,
  '/fire/alarm': onAlarm,
};

export function parseCloudMessage(ext: SabloMaxDevice, { url = '', data = {} }: CloudMessage): void {
  if (!Object.hasOwn(topics, url)) return;
  topics[url]!(ext, data);
  ext.emitDeviceInfoUpdate();
}
