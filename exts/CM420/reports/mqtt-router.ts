/*
 * Turns an MQTT message into calls on the parts of the ext. The router normalizes the message into
 * items, finds the route for each item's path and starts the handler of that topic. Some handlers
 * release a waiter in ext.reports, others pass the data to status, alarms or device info. Handlers
 * start in the order of the items but aren't awaited, so one may still be at work when the next
 * starts.
 */
import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { fieldsOf, textOf } from '../api/answers';
import type { Cm420Ext } from '../device/cm420-ext';
import { fourColorPrinterHandler } from '../inkjet/inkjet-reports';
import { type MqttReport, normalizeMqttReport, routePath } from './normalize-report';
import { headChangeHandler, lidStateHandler } from './part-reports';
import { type AwaitedTopic, type Cm420Topic, cm420MqttTopics } from './topics';

/** Handles one kind of report. A failure is logged. */
export type ReportHandler = (ext: Cm420Ext, data: unknown) => unknown;

export const releaseSocketWaiter =
  (key: AwaitedTopic): ReportHandler =>
  (ext, data) => {
    if (!ext.reports.serve(key, data)) ext.logInfo('deviceMqtt handler', key, 'nobody waits for it');
  };

/**
 * The fields may lie in a content record or at the top level: { content: { action, taskId } } and
 * { action, taskId } give the same pair.
 */
function processOf(data: unknown): [action: string, taskId: string] {
  const { content } = fieldsOf(data);
  const { action, taskId } = isRecord(content) ? content : fieldsOf(data);
  return [textOf(action), textOf(taskId)];
}

const releaseReset = releaseSocketWaiter('RESET_FINISH');

const handlers: Record<Cm420Topic, ReportHandler> = {
  MEASURE_DONE: releaseSocketWaiter('MEASURE_DONE'),
  GOTO_FINISH: releaseSocketWaiter('GOTO_FINISH'),
  VIBRATION_RESULT: releaseSocketWaiter('VIBRATION_RESULT'),
  RESET_START(ext) {
    if (ext.deviceInfo.currentStatus === 'BEFORE_START') ext.alarms.reportResetState(true);
  },
  RESET_FINISH(ext, data) {
    // Comes before the release, so that whoever waits for the end of the reset goes on after it
    // was reported.
    ext.alarms.reportResetState(false);
    releaseReset(ext, data);
  },
  DEVICE_STATE(ext, data) {
    const mode = textOf(fieldsOf(data).mode);
    if (!mode) return;
    ext.firmware.hearState(mode);
    ext.status.takeWorkState(mode);
  },
  /** Another phone may have renamed the machine. */
  MACHINE_INFO: (ext, data) => ext.updateName(fieldsOf(data).deviceName),
  WIFI_INFO(ext, data) {
    if (!isRecord(data)) return;
    const ip = textOf(data.ipAddress);
    // Without an address the update has no ip key, so the known one isn't overwritten with an
    // empty text.
    ext.updateDeviceInfo({ wlan: data, ...(ip && { ip }) });
  },
  DEVICE_PROCESS: (ext, data) => ext.status.applyDeviceProcessEvent(...processOf(data)),
  DEVICE_ALARM: (ext, data) => ext.alarms.reportDeviceAlarms(data),
  HEAD_CHANGE: (ext) => headChangeHandler(ext),
  /** A report without a state must not turn an open lid into a closed one. */
  LID_STATE(ext, data) {
    const { state } = fieldsOf(data);
    if (typeof state === 'boolean') lidStateHandler(ext, state);
  },
  FIREBOX_SPRAY: (ext) => ext.alarms.reportFireboxCleanReminder(),
  FOUR_COLOR_PRINTER: fourColorPrinterHandler,
};

export function buildCm420MqttRoutes(): ReadonlyMap<string, { key: Cm420Topic; handle: ReportHandler }> {
  const topics = Object.entries(cm420MqttTopics) as [Cm420Topic, string][];
  return new Map(topics.map(([key, path]) => [path, { key, handle: handlers[key] }]));
}

/** Takes all reports that a machine sends by itself. */
export class Cm420MqttRouter {
  readonly mqttRoutes = buildCm420MqttRoutes();

  constructor(private readonly ext: Cm420Ext) {}

  handleDeviceMqttMessage(message: MqttReport | null | undefined): void {
    if (!message) return;
    const items = normalizeMqttReport(message, (...details) =>
      this.ext.logInfo('deviceMqtt 格式/解析告警', ...details),
    );
    const { DEVICE_PROCESS, DEVICE_STATE } = cm420MqttTopics;
    // Searches the whole message before any item is dispatched, as the state may precede the
    // process report that makes it outdated. Of a state followed by the halt of a former job, just
    // the halt is handled.
    const isOld = items.some(
      ({ url, data }) =>
        routePath(url) === DEVICE_PROCESS && this.ext.status.isHaltOfFormer(...processOf(data)),
    );
    for (const item of items) {
      // The state that comes with the end of a former job is as old as that.
      if (!isOld || routePath(item.url) !== DEVICE_STATE) this.dispatchOneDeviceMqttMessage(item);
    }
  }

  /** Doesn't wait for the handler: what that asks the machine must not delay the next report. */
  dispatchOneDeviceMqttMessage({ url, data }: MqttReport): void {
    const { ext } = this;
    const path = routePath(url);
    const route = this.mqttRoutes.get(path);
    if (!route) return;
    ext.logInfo('deviceMqtt handler', route.key, data);
    const onFailure = (error: unknown) => ext.logError('deviceMqtt handler error', path, failureText(error));
    // The handler starts at once, inside the promise, so a synchronous throw and a rejected result
    // both end in onFailure, and the remaining items are still dispatched.
    new Promise((resolve) => resolve(route.handle(ext, data))).catch(onFailure);
  }
}
