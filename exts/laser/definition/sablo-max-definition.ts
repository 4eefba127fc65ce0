import { mergeRecords } from '@/common/records';
import type { ReportMap } from '@/ext-framework/core/reports/report-map';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { laserReports } from '../reports/laser-reports';
import { sabloMaxBaseDefinition } from './base-definition';
import type { LaserDefinition } from './laser-definition';

/** Adds a model's reports to those of the series, or replaces them. */
export function withReports(reports: ReportMap<SabloMaxDevice>): ReportMap<SabloMaxDevice> {
  return mergeRecords(laserReports, reports) as ReportMap<SabloMaxDevice>;
}

export const emergencyStopReport: ReportMap<SabloMaxDevice> = {
  notice: {
    EMERGENCY_STOP: {
      PRESS_DOWN({ md, runs }) {
        // The machine ends its own job; what the app leads step by step would move on once the stop is released.
        runs.cancel(new Error('the emergency stop was pressed'));
        md?.showEmergencyStopModal();
      },
    },
  },
};

export const sabloMaxDefinition: LaserDefinition = {
  ...sabloMaxBaseDefinition,
  version: '1.3.0',
  socketInfo: withReports(emergencyStopReport),
};
