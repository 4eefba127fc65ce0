import { TopicWaits } from '@/ext-framework/core/reports/topic-waits';
import { type PushTopic, SOCKET_MESSAGE_URL_MAP } from '../model/push-topics';
import type { PushData, PushSource, UvPrinter } from '../uv-printer';
import { expandDeviceMqttFrame, normaliseTopicUrl, type PushFrame } from './expand-frame';
import { logPushHandler } from './trace';

/** Handles the reports under one topic. */
export type PushHandler<E = UvPrinter> = (ext: E, data: PushData) => unknown;
export type PushHandlers<E = UvPrinter> = Readonly<Partial<Record<PushTopic, PushHandler<E>>>>;

/** Passes the printer's reports on to their handlers, and to code that waits for them. */
export class UvSocketHandler<E extends UvPrinter = UvPrinter> implements PushSource {
  private readonly waits: TopicWaits<PushTopic, PushData>;
  private readonly mqttRoutes: ReadonlyMap<string, PushTopic>;

  constructor(
    private readonly ext: E,
    /** Topics without a handler only serve code that waits for them. */
    private readonly handlers: PushHandlers<E>,
  ) {
    const topics = Object.entries(SOCKET_MESSAGE_URL_MAP) as [PushTopic, string][];
    this.mqttRoutes = new Map(topics.map(([topic, path]) => [path, topic]));
    this.waits = new TopicWaits(ext);
  }

  waitForSocketEvent(topic: PushTopic, ms: number, signal?: AbortSignal): Promise<PushData> {
    return this.waits.waitForSocketEvent(topic, ms, signal);
  }

  /**
   * Ends the waits, as reports may have got lost with the LAN before that was noticed. A cleaning can be kept: it goes on,
   * and its end is reported through the cloud.
   */
  onLocalLost(isCleaningKept: boolean): void {
    this.waits.failAll('the LAN is lost', isCleaningKept ? ['CLEAN_RESULT'] : []);
  }

  handleDeviceMqttMessage(frame?: PushFrame | null): void {
    if (!frame) return;
    const warn = (message: string, from: PushFrame, item?: unknown) =>
      this.ext.logInfo('deviceMqtt 格式/解析告警', message, from, item);
    for (const item of expandDeviceMqttFrame(frame, warn)) this.dispatchOneDeviceMqttMessage(item);
  }

  dispatchOneDeviceMqttMessage(item: PushFrame): void {
    const { ext } = this;
    const path = normaliseTopicUrl(item.url);
    const topic = this.mqttRoutes.get(path);
    if (!path) ext.logInfo('deviceMqtt 无 url（展开后仍无法路由）', item);
    else if (topic) void this.take(topic, (item.data ?? {}) as PushData);
    else {
      const url = { rawUrl: item.url, normalizedUrl: path };
      ext.logInfo('deviceMqtt url 未在 SOCKET_MESSAGE_URL_MAP 注册', url, item);
    }
  }

  /** A failure here must not keep the next topic from being handled. */
  private async take(topic: PushTopic, data: PushData): Promise<void> {
    const handler = this.handlers[topic];
    try {
      if (handler) await handler(this.ext, data);
      else this.resolve(topic, data);
    } catch (error) {
      this.ext.logError('deviceMqtt handler error', SOCKET_MESSAGE_URL_MAP[topic], error);
    }
  }

  /** To be called by handlers whose topic is also waited for. */
  resolve(topic: PushTopic, data: PushData): void {
    logPushHandler(this.ext, topic, data);
    this.waits.serve(topic, data);
  }
}
