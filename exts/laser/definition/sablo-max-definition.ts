/*
 * Builds one model's definition by spreading the base of the series and replacing its version and
 * report handlers. The handlers are the shared laser reports merged with the model's own, here the
 * one for a pressed emergency stop.
 */
import { mergeRecords } from '@/common/records';
import type { ReportMap } from '@/ext-framework/core/reports/report-map';
import { endWithMachine } from '../control/end-with-machine';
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
      PRESS_DOWN(ext) {
        endWithMachine(ext);
        ext.md?.showEmergencyStopModal();
      },
    },
  },
};

/**
 * The spread comes first, so that the two fields below it win over the base.
 */
export const sabloMaxDefinition: LaserDefinition = {
  ...sabloMaxBaseDefinition,
  version: '1.3.0',
  socketInfo: withReports(emergencyStopReport),
};
