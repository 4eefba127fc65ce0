import { isRecord } from '@/common/records';
import { askPatiently } from '@/common/timing';
import {
  type CloudMessage,
  parseCloudMessage,
  parseLanReport,
} from '@/ext-framework/core/reports/machine-reports';
import { type DeviceReport, findReportHandler } from '@/ext-framework/core/reports/report-map';
import type { SabloMaxDevice } from '../device/sablo-max-device';

// The ways by which a laser reports. If one report can't be read, the others still count.

export function takeLanReport(ext: SabloMaxDevice, report: DeviceReport): void {
  try {
    parseLanReport(ext, report);
    ext.accessories?.purifier.takeReport(report);
  } catch (error) {
    ext.logError('Sablo max socket 数据返回异常', error);
  }
  ext.md?.handleDeviceCmdParsing(report);
}

export function takeCloudMessage(ext: SabloMaxDevice, message?: CloudMessage): void {
  ext.logInfo('deviceMqttMsgParsing==>', message?.url);
  try {
    if (message) parseCloudMessage(ext, message);
    if (message?.data) ext.accessories?.purifier.takeReport(message.data);
  } catch (error) {
    ext.logError('deviceMqttMsgParsing', error);
  }
}

/**
 * Takes over the alarms that the machine has stored. They are only shown if they are new, from while the link was lost: a
 * flame, or a fault that may leave a running job without its light.
 */
export async function takeKeptAlarms(ext: SabloMaxDevice): Promise<void> {
  const { flames, device } = ext;
  const ask = async (): Promise<{ alarm?: DeviceReport[] }> => {
    const { reports } = flames;
    const answer = await ext.apis!.getError!<{ alarm?: DeviceReport[] }>();
    // The answer may lack a flame that was reported meanwhile, and that would then count as new the next time.
    return flames.reports === reports ? answer : ask();
  };
  try {
    await flames.recall();
    // The next connection asks by itself.
    const { alarm } = await askPatiently(ask, () => ext.device === device);
    // Older faults may be mended, so the answer replaces them. Without an answer they stay.
    const { knownFaults } = ext;
    const known = { ...knownFaults, ...ext.errorStatus };
    ext.errorStatus = {};
    const { told } = flames;
    flames.told = 0;
    for (const report of (alarm ?? []).filter(isRecord)) {
      const isNewFlame = report.module === 'FIRE_RECOGNITION' && flames.told >= told;
      const raised = findReportHandler(ext.config.socketInfo, report)?.(ext, report);
      // A fault that was already known to be over is not new, although the machine may still keep it.
      const isNewFault = Object.keys(ext.errorStatus).some((fault) => !Object.hasOwn(known, fault));
      Object.assign(known, ext.errorStatus);
      // Without a job, the check of the next one shows the fault.
      const isNews = isNewFlame || (isNewFault && knownFaults !== undefined && ext.isInGrave);
      if (raised && isNews) ext.onReceiveError(raised);
    }
    ext.knownFaults = ext.errorStatus;
  } catch (error) {
    ext.logError('getError', error);
  }
}
