import type { DeviceException } from '@/ext-framework/contract/device-exception';
import type { DeviceReport, ReportMap } from '@/ext-framework/core/reports/report-map';
import { lightFault } from '../laser/control/end-with-machine';
import { emergencyStopReport } from '../laser/definition/sablo-max-definition';
import type { SabloMaxDevice } from '../laser/device/sablo-max-device';
import { cameraAlarm, onMeasureCancelled } from '../laser/reports/laser-reports';
import { takeKeyedLidReport } from '../laser/reports/lid-sensors';

const isBlue = ({ info }: DeviceReport) => String(info).toLowerCase() === 'blue';

export const blueLaserAlarm = ({ res }: SabloMaxDevice): DeviceException => ({
  code: 'LASER_HEAD',
  title: 't7k_oops_laser_temperature',
  content: 't7k_ensure_machine_s',
  canBeIgnored: false,
  img: res.blueLaserErrorImg,
  canBeIgnoredHref: true,
});

/** Without a safety key, the last report of either sensor counts. */
export function takeLidReport(ext: SabloMaxDevice, report: DeviceReport): undefined {
  takeKeyedLidReport(ext, report);
  if (!ext.md?.isSupport) ext.updateDeviceInfo({ gapClose: report.type === 'CLOSE' });
}

/** A fault of the blue laser blocks all jobs that need it until it is over. */
export const lr360Reports: ReportMap<SabloMaxDevice> = {
  notice: {
    ...emergencyStopReport.notice,
    GAP: takeLidReport,
    LASER_HEAD: {
      ELEMENT_RECOVER(ext, report) {
        if (!isBlue(report)) return;
        ext.errorStatus.blueLaserAbnormality = false;
        ext.deviceErrorManager.withdrawError(blueLaserAlarm(ext).code);
      },
      MEASURE_CANCEL: onMeasureCancelled,
    },
  },
  error: {
    LASER_HEAD: {
      ELEMENT_ABNORMAL(ext, report) {
        if (!isBlue(report)) return undefined;
        ext.errorStatus.blueLaserAbnormality = true;
        // After a new start of the app, nobody knows which laser the job needs.
        const needsOther = Object.keys(ext.lightUsed).length > 0 && !ext.lightUsed.blue;
        return needsOther ? undefined : lightFault(ext, blueLaserAlarm(ext));
      },
    },
  },
  warning: { CAMERA: { ELEMENT_NOT_FOUND: cameraAlarm } },
};
