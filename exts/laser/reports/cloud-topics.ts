/*
 * Turns what arrives from the cloud into changes of the device's state, with one handler for each
 * topic in a lookup table. Status and mode messages are rebuilt as LAN-style status reports, so
 * that both channels end in the same status parser. Settings are read and converted before they
 * are stored, and alarms go through the shared report map. The remaining topics write their fields
 * directly or by way of the helpers that the LAN reports use, too.
 */
import { isRecord } from '@/common/records';
import { handleSocketInfo } from '@/ext-framework/core/reports/machine-reports';
import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import { noteTask, parseStatusControllerModule } from '@/ext-framework/core/reports/work-reports';
import { readSettings } from '../api/answers';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { takeCameraValue, takeHeight } from './laser-reports';
import { fieldsOf, numberOf } from './report-fields';

type TopicHandler = (ext: SabloMaxDevice, report: DeviceReport) => void;

const STATUS = 'STATUS_CONTROLLER';

const onInfo: TopicHandler = (ext, { info }) => {
  // A payload that is no record is dropped whole, so the stored settings stay as they are.
  if (!isRecord(info)) return;
  const settings = readSettings(ext, info);
  ext.updateDeviceInfo(ext.handleDeviceInfo(ext.utils.convertLightFromeConfig(settings)));
};

/**
 * The defaults stand in only for missing fields. An alarm without a level is thus looked up as an
 * error.
 */
const onAlarm: TopicHandler = (ext, { level = 'error', module = '', type = '', info = '' }) => {
  handleSocketInfo(ext, { level, module, type, info });
};

/** What a laser reports through the cloud, by its topic. */
export const cloudTopics: Readonly<Record<string, TopicHandler>> = {
  '/device/config': onInfo,
  '/device/info': onInfo,
  '/work/mode': (ext, { level, info }) => {
    // A mode of blanks such as ' ' becomes '' and is ignored.
    const mode = String(fieldsOf(info).mode ?? '').trim();
    if (mode) {
      // The trimmed mode comes after the spread, so it replaces the raw one that the payload
      // holds.
      const report = { level, module: STATUS, type: 'MODE_CHANGE', info: { ...fieldsOf(info), mode } };
      parseStatusControllerModule(ext, report);
    }
  },
  '/device/status': (ext, { level, type = '', info = {} }) => {
    const report = { level, module: STATUS, type, info };
    noteTask(ext, report);
    parseStatusControllerModule(ext, report);
  },
  '/machine_lock/status': (ext, { type }) => {
    // Whatever is not CLOSE, a missing type included, counts as open.
    ext.updateDeviceInfo({ UsbKeyLockStatus: type === 'CLOSE' });
  },
  '/gap/status': (ext, { type }) => {
    ext.updateDeviceInfo({ gapClose: type === 'CLOSE' });
  },
  '/camera/value': takeCameraValue,
  '/laser_head/value': (ext, { info }) => {
    const z = numberOf(fieldsOf(info).z);
    // Without a number there is neither a new height nor an event. A z of 0 passes, because
    // numberOf gives undefined only for what is no number.
    if (z === undefined) return;
    takeHeight(ext, z);
    ext.emit('LASER_HEAD_MODE_CHANGE', { info });
  },
  '/laser_head/status': (ext, { type }) => {
    ext.updateDeviceInfo({ focusSuccess: type === 'MOTION_MOVE_FINISHED' });
  },
  '/boards/alarm': onAlarm,
  '/camera/alarm': onAlarm,
  '/u_axis/alarm': onAlarm,
  '/z_axis/alarm': onAlarm,
  '/gyro/alarm': onAlarm,
  '/fire/alarm': onAlarm,
};
