/*
 * Describes the LR330 as the shared base definition plus a lid that two sensors watch. The state
 * of the lid comes in two ways: `readLid` takes both sensors from one answer to `gapStatus`, and
 * `takeLidReport` takes a single report from the socket or the cloud. Both ways fill the same
 * three fields, and `gapClose` is true only if both sensor fields are.
 */
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { DeviceReport, ReportMap } from '@/ext-framework/core/reports/report-map';
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { network } from '../laser/api/network';
import { networkNew } from '../laser/api/network-new';
import type { LaserEntry } from '../laser/api/requests';
import { sabloMaxBaseDefinition } from '../laser/definition/base-definition';
import type { LaserDefinition } from '../laser/definition/laser-definition';
import { withReports } from '../laser/definition/sablo-max-definition';
import type { SabloMaxDevice } from '../laser/device/sablo-max-device';
import { onMeasureCancelled } from '../laser/reports/laser-reports';
import { hearLidSensor, type LidSensors } from '../laser/reports/lid-sensors';

/** Two sensors watch the lid. It is closed when both say so. After this answer, each reports only for itself. */
const readLid = ({ stateH3, stateMCU }: Record<string, unknown> = {}): LaserInfo => {
  // Only the text 'off' means closed. With H3 'off' and MCU 'on', the result is true, false and
  // `gapClose` false; a missing field or no answer at all also reads as open.
  const [gapH3, gapMCU] = [stateH3 === 'off', stateMCU === 'off'];
  return { gapH3, gapMCU, gapClose: gapH3 && gapMCU };
};

const lidStatus: LaserEntry = { name: 'gapStatus', url: '/peripheral/gap', transformResult: readLid };
const lidStatusNew: LaserEntry = {
  name: 'gapStatus',
  url: '/peripheral/param',
  params: { type: 'gap' },
  transformResult: readLid,
};

/**
 * Maps the sensor in a report to its field. The fields must be those that `readLid` fills, or
 * answers and reports would drift apart.
 */
const sensors: LidSensors = { H3: 'gapH3', MCU: 'gapMCU' };

function takeLidReport(ext: SabloMaxDevice, report: DeviceReport): undefined {
  const lid = hearLidSensor(ext.deviceInfo, report, sensors);
  // Worked out anew on each report from both sensors. As long as one of them is still unknown,
  // `Boolean` makes this false, so the lid counts as open.
  ext.updateDeviceInfo({ ...lid, gapClose: Boolean(lid.gapH3 && lid.gapMCU) });
}

const reports: ReportMap<SabloMaxDevice> = {
  notice: {
    GAP: takeLidReport,
    MEASURE_CANCEL: onMeasureCancelled,
  },
};

export const lr330Definition: LaserDefinition = {
  ...sabloMaxBaseDefinition,
  id: 'LR330',
  versionId: '53',
  extContentId: contentIdPair('sablo-max-ext-2.0'),
  firmwareContentId: contentIdPair('sablo-max-firmware-2.0'),
  protocols: {
    network: (ext) => [...network(ext), lidStatus],
    networkNew: (ext) => [...networkNew(ext), lidStatusNew],
  },
  socketInfo: withReports(reports),
  cloudTopics: { ...sabloMaxBaseDefinition.cloudTopics, '/gap/status': takeLidReport },
};
