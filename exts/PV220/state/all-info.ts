/*
 * Turns the reports that the cloud has stored of a printer into the app's device info.
 * `normaliseAllDeviceInfo` merges machine info, peripherals and the IP address in one update, and
 * then feeds the stored mode and the single peripheral reports to push handlers. The readers
 * accept several names for the same part and leave out what they don't find, so a gap in the
 * answer doesn't overwrite a known value with undefined.
 */
import { isRecord, type PlainRecord } from '@/common/records';
import { updateMeanwhile } from '@/ext-framework/core/reports/ask-together';
import { type PushTopic, SOCKET_MESSAGE_URL_MAP } from '../model/push-topics';
import type { PushHandler } from '../push/socket-handler';
import type { PrintingPrinter } from '../queue/printing-parts';
import type { PrintHead, UvInfo } from '../uv-info';
import { deviceStateHandler } from './device-state';
import { inkRoadStatusHandler, inkTankStatusHandler, readTankLists } from './ink-reports';
import { airPurifierRunTimeHandler, readClimate, tempHumityHandler } from './peripheral-reports';
import { byIndex, moistureTankStatusHandler, wasteTankStatusHandler } from './tank-reports';

/** What the cloud has stored of a printer, by the path of the report. */
const allDeviceInfoPaths = {
  machine: '/v1/platform/device/machine-info',
  project: '/v1/project/device/info',
  state: '/v1/platform/device/state',
  wifi: '/v1/platform/wifi/info',
} as const;

/** Handled in this order. */
const peripheralTopicHandlers: Partial<Record<PushTopic, PushHandler<PrintingPrinter>>> = {
  PERIPHERAL_INK_TANK_STATUS: inkTankStatusHandler,
  PERIPHERAL_MOISTURE_TANK_STATUS: moistureTankStatusHandler,
  PERIPHERAL_WASTE_TANK_STATUS: wasteTankStatusHandler,
  PERIPHERAL_TEMP_HUMITY: tempHumityHandler,
  PERIPHERAL_AIR_PURIFIER_RUN_TIME: airPurifierRunTimeHandler,
  PERIPHERAL_INK_ROAD_STATUS: inkRoadStatusHandler,
};

/**
 * A list under `moisture_tanks` goes before one under `moisturizing`, even if it is empty. When
 * `moisture_tanks` is a record instead, its entries for the two roads are made into a list, and a
 * record with neither of them counts as not told.
 */
function readMoisture(info: PlainRecord): PlainRecord[] | undefined {
  const { moisture_tanks: tanks, moisturizing } = info;
  if (Array.isArray(tanks)) return byIndex(tanks);
  if (Array.isArray(moisturizing)) return byIndex(moisturizing);
  if (!isRecord(tanks)) return undefined;
  const roads = [tanks.ink_road_1, tanks.ink_road_2].filter(isRecord);
  return roads.length ? byIndex(roads) : undefined;
}

/**
 * Has `level` as a number whichever name it came under, so a `level_status` of "2" gives `level:
 * 2`. If both are undefined, the record is copied without adding a level.
 */
function readWaste(info: PlainRecord): PlainRecord | undefined {
  const waste = [info.waste_tank, info.waste].find(isRecord);
  if (!waste) return undefined;
  const level = waste.level ?? waste.level_status;
  return { ...waste, ...(level !== undefined && { level: Number(level) }) };
}

/**
 * A `road_index` of "1" becomes `ink_road: 1`. If no finite number can be read, the head keeps the
 * fields it came with. Entries that aren't records are dropped, so positions in the result may
 * differ from those in the report.
 */
function readHeads(info: PlainRecord): PrintHead[] | undefined {
  const heads = info.printer_head_param ?? info.ink_roads;
  if (!Array.isArray(heads)) return undefined;
  return heads.filter(isRecord).map((head) => {
    const road = Number(head.road_index ?? head.ink_road);
    return { ...head, ...(Number.isFinite(road) && { ink_road: road }) };
  });
}

/** The printer's parts and supplies. What isn't told is left out. */
export function projectInfoToPeripherals(info: PlainRecord): UvInfo {
  const climate = [info.temp_humidity, info.temp_humity].find(isRecord);
  const moisturizing = readMoisture(info);
  const waste = readWaste(info);
  const printerHeadParam = readHeads(info);
  // NaN takes the place of a missing or null run time, since `Number(null)` would be 0 and pass
  // for a real reading.
  const runTime = Number(info.airPurifierRunTime ?? Number.NaN);
  // Later entries win: a climate found in its own record replaces the same fields read from the
  // top level.
  return {
    ...readTankLists(info.ink_tanks),
    ...(moisturizing && { moisturizing }),
    ...readClimate(info),
    ...(climate && readClimate(climate)),
    ...(waste && { waste }),
    ...(Number.isFinite(runTime) && { airPurifierRunTime: runTime }),
    ...(printerHeadParam && { printerHeadParam }),
  };
}

/** Takes in the last reports of all kinds, and answers what is known then. Null for a broken answer. */
export function normaliseAllDeviceInfo(ext: PrintingPrinter, answer: unknown): UvInfo | null {
  const reports = isRecord(answer) ? answer.attribute : undefined;
  if (!isRecord(reports)) {
    console.error('getAllDeviceInfo: missing attribute');
    return null;
  }
  const { machine, project, state, wifi } = allDeviceInfoPaths;
  const told = reports[machine];
  // Machine info may come bare or wrapped in `info`; both forms end up in `record`.
  const record = isRecord(told) && isRecord(told.info) ? told.info : told;
  if (!isRecord(record)) {
    console.error('getAllDeviceInfo: missing or invalid machine-info');
    return null;
  }
  const { [project]: projectInfo, [wifi]: network, [state]: mode } = reports;
  if (!isRecord(projectInfo)) {
    // Only a warning, as machine info is enough to go on. Without machine info the function has
    // already returned null, before changing anything on the printer.
    console.warn('getAllDeviceInfo: project device info missing; peripheral fields may be empty');
  }
  const ip = isRecord(network) ? network.ipAddress : undefined;
  // The printer itself may have told newer attachments since the cloud was asked.
  updateMeanwhile(ext, {
    ...ext.handleDeviceInfo(record),
    ...(isRecord(projectInfo) && projectInfoToPeripherals(projectInfo)),
    ...(typeof ip === 'string' && ip && { ip }),
  });
  // The cloud also tells the last mode of a printer that is out of reach, which doesn't count any more.
  const isReachable = ext.deviceInfo.connected !== false;
  // Runs after the update above, so `connected` already includes what the machine info told. Only
  // an explicit false counts as out of reach; undefined does not.
  if (isReachable && isRecord(mode) && mode.mode) deviceStateHandler(ext, mode);
  // These come last, so what a single report sets replaces the value from the project info. The
  // handlers aren't awaited: anything they do asynchronously may be absent from the copy returned
  // below.
  for (const [topic, handler] of Object.entries(peripheralTopicHandlers)) {
    const report = reports[SOCKET_MESSAGE_URL_MAP[topic as PushTopic]];
    if (isRecord(report)) void handler(ext, report);
  }
  return { ...ext.deviceInfo };
}
