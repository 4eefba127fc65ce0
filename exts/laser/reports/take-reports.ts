import { isRecord } from '@/common/records';
import { askPatiently } from '@/common/timing';
import {
  type CloudMessage,
  parseCloudMessage,
  parseLanReport,
} from '@/ext-framework/core/reports/machine-reports';
import { type DeviceReport, findReportHandler } from '@/ext-framework/core/reports/report-map';
import type { SabloMaxDevice } from '../device/sablo-max-device';

// The roads by which a laser reports. One report that can't be read keeps none of the others away.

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
 * Takes in the alarms that the machine has kept, without showing them again. News is what has come while the link was lost:
 * a flame, or a fault behind which a job may go on without its light.
 */
export async function takeKeptAlarms(ext: SabloMaxDevice): Promise<void> {
  const { flames, device } = ext;
  const ask = async (): Promise<{ alarm?: DeviceReport[] }> => {
    const { reports } = flames;
    const answer = await ext.apis!.getError!<{ alarm?: DeviceReport[] }>();
    // A flame that was reported meanwhile may be missing there, and would be news the next time.
    return flames.reports === reports ? answer : ask();
  };
  try {
    await flames.recall();
    // The next connection asks by itself.
    const { alarm } = await askPatiently(ask, () => ext.device === device);
    // What was wrong before may be mended. Without an answer it counts on.
    const { knownFaults } = ext;
    const known = { ...knownFaults, ...ext.errorStatus };
    ext.errorStatus = {};
    const { told } = flames;
    flames.told = 0;
    for (const report of (alarm ?? []).filter(isRecord)) {
      const isNewFlame = report.module === 'FIRE_RECOGNITION' && flames.told >= told;
      const raised = findReportHandler(ext.config.socketInfo, report)?.(ext, report);
      // One that is over is none: the machine may still keep it.
      const isNewFault = Object.keys(ext.errorStatus).some((fault) => !Object.hasOwn(known, fault));
      Object.assign(known, ext.errorStatus);
      // Without a job the check of the next one tells.
      const isNews = isNewFlame || (isNewFault && knownFaults !== undefined && ext.isInGrave);
      if (raised && isNews) ext.onReceiveError(raised);
    }
    ext.knownFaults = ext.errorStatus;
  } catch (error) {
    ext.logError('getError', error);
  }
}
