/*
 * Maps what an LR390 reports, by level, module and type, to changes of the device's state. Fan
 * reports write the device info, while faults of the laser head set a flag in errorStatus and
 * light the fault.
 */
import type { ReportMap } from '@/ext-framework/core/reports/report-map';
import { lightFault } from '../laser/control/end-with-machine';
import type { SabloMaxDevice } from '../laser/device/sablo-max-device';
import { cameraAlarm, onMeasureCancelled } from '../laser/reports/laser-reports';
import { takeKeyedLidReport } from '../laser/reports/lid-sensors';
import { type UvLaserError, uvLaserErrors } from './alarms';

/** Outside of a job, the check before the next one raises the alarm. */
const raise = (name: UvLaserError) => (ext: SabloMaxDevice) => {
  // Set before lightFault, so the fault stays known after the report has been handled.
  ext.errorStatus[name] = true;
  return lightFault(ext, uvLaserErrors[name]);
};

export const lr390Reports: ReportMap<SabloMaxDevice> = {
  notice: {
    SMOKING_FAN: {
      DEVICE_ADD(ext) {
        ext.updateDeviceInfo({ smokingFanStatus: true });
      },
      DEVICE_REMOVE(ext) {
        ext.updateDeviceInfo({ smokingFanStatus: false });
      },
    },
    GAP: takeKeyedLidReport,
    LASER_HEAD: {
      // Clears the abnormality alone; a flag for uvLaserTempHigh stays as it is.
      ELEMENT_RECOVER(ext) {
        ext.errorStatus.uvLaserAbnormality = false;
        ext.deviceErrorManager.withdrawError(uvLaserErrors.uvLaserAbnormality.code);
      },
    },
    MEASURE_CANCEL: onMeasureCancelled,
  },
  warning: { CAMERA: { ELEMENT_NOT_FOUND: cameraAlarm } },
  error: {
    LASER_HEAD: {
      ELEMENT_ABNORMAL: raise('uvLaserAbnormality'),
      TMP_HIGH: raise('uvLaserTempHigh'),
    },
  },
};
