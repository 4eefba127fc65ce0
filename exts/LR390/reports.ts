import type { DeviceReport, ReportMap } from '@/ext-framework/core/reports/report-map';
import type { SabloMaxDevice } from '../laser/device/sablo-max-device';
import { cameraAlarm } from '../laser/reports/laser-reports';
import { hearLidSensor, type LidSensors } from '../laser/reports/lid-sensors';
import { type UvLaserError, uvLaserErrors } from './alarms';

const sensors: LidSensors = { MCU: 'gapMCU', RK3562: 'gapRK3562' };

/** Two sensors watch the lid. With a safety key, both must see it closed. */
export function takeLidReport(ext: SabloMaxDevice, report: DeviceReport): undefined {
  const lid = hearLidSensor(ext.deviceInfo, report, sensors);
  const supportMD = ext.md?.isSupport;
  const gapClose = supportMD ? lid.gapMCU && lid.gapRK3562 : lid.gapMCU || lid.gapRK3562;
  ext.logInfo('====gapSocket', { ...lid, supportMD, gapClose });
  ext.updateDeviceInfo({ ...lid, gapClose });
}

/** Outside of a job the alarm waits for the check of the next one. */
const raise = (name: UvLaserError) => (ext: SabloMaxDevice) => {
  ext.errorStatus[name] = true;
  return ext.isInProcessing ? uvLaserErrors[name] : undefined;
};

export const lr390Reports: ReportMap<SabloMaxDevice> = {
  notice: {
    // Written without an event: only the next job asks for it.
    SMOKING_FAN: {
      DEVICE_ADD(ext) {
        ext.deviceInfo.smokingFanStatus = true;
      },
      DEVICE_REMOVE(ext) {
        ext.deviceInfo.smokingFanStatus = false;
      },
    },
    GAP: takeLidReport,
    LASER_HEAD: {
      ELEMENT_RECOVER(ext) {
        ext.errorStatus.uvLaserAbnormality = false;
        ext.deviceErrorManager.withdrawError(uvLaserErrors.uvLaserAbnormality.code);
      },
    },
    MEASURE_CANCEL(ext) {
      ext.updateDeviceInfo({ currentStatus: 'IDLE' });
    },
  },
  warning: { CAMERA: { ELEMENT_NOT_FOUND: cameraAlarm } },
  error: {
    LASER_HEAD: {
      ELEMENT_ABNORMAL: raise('uvLaserAbnormality'),
      TMP_HIGH: raise('uvLaserTempHigh'),
    },
  },
};
