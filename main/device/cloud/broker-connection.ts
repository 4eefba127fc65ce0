import type { IPublishPacket } from 'mqtt';
import { shallowRef } from 'vue';
import { EventEmitter } from '@/common/events';
import { failureRecord } from '@/common/failure-text';
import { randomKey } from '@/common/ids';
import { backoff, singleFlight, sleep, succeeds, withTimeout } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import type { BrokerConfig, BrokerLink, OpenBroker } from './broker-link';

const RETRY_BASE_DELAY = 2000;
const RETRY_MAX_DELAY = 5000;
const FOREGROUND_PROBE_TIMEOUT_MS = 2000;

const retryDelay = (failures: number) => backoff(failures, { base: RETRY_BASE_DELAY, cap: RETRY_MAX_DELAY });

export interface BrokerConnectionEvents {
  connected: [];
  disconnected: [];
  /** An attempt to connect has failed, or has told which machines are online. */
  tried: [];
  message: [topic: string, payload: Uint8Array, packet: IPublishPacket];
  /** `isListed` marks news from a list, which is repeated every few seconds and may be known already. */
  deviceOnlineChanged: [deviceId: string, isOnline: boolean, isListed?: boolean];
}

export interface BrokerConnectionOptions {
  /** Also tries to get a login from the native side. */
  isSignedIn(): Promise<boolean>;
  fetchConfig(): Promise<BrokerConfig>;
  /** The `uuid` of the signed-in user. */
  getUserId(): Promise<string | undefined>;
  loadBroker(): Promise<OpenBroker>;
}

/** Keeps the signed-in user connected to the broker, for as long as the app runs. */
export abstract class BrokerConnection extends EventEmitter<BrokerConnectionEvents> {
  protected readonly logger = createLogger('[MQTT客户端]');
  private readonly connected = shallowRef(false);
  private link: BrokerLink | undefined;
  private reconnectAttempt = 0;
  private reconnectTimer: ReturnType<typeof setTimeout> | undefined;
  private isTrying = false;
  protected userChanges = 0;

  constructor(private readonly broker: BrokerConnectionOptions) {
    super();
  }

  /** Prepares a new connection for use. If this fails, it is tried again. */
  protected abstract onConnected(topicRoot: string): Promise<void>;
  protected abstract onDisconnected(): void;
  protected abstract onMessage(topic: string, payload: Uint8Array): void;

  /** Observable. */
  get mqttConnected(): boolean {
    return this.connected.value;
  }

  /** Calls during a running attempt share it. */
  readonly attemptConnect = singleFlight(() => this.connect());

  /** Waits for the end of a running attempt, at most `limit`. */
  async whenTried(limit: number): Promise<void> {
    if (!this.isTrying) return;
    const end = new Promise<void>((resolve) => void this.once('tried', resolve));
    await succeeds(withTimeout(end, limit));
  }

  cancelReconnect(): void {
    clearTimeout(this.reconnectTimer);
    this.reconnectTimer = undefined;
  }

  /** Connects at once, without waiting for the next scheduled attempt. */
  async connectNow(): Promise<void> {
    this.cancelReconnect();
    this.reconnectAttempt = 0;
    await this.attemptConnect();
  }

  /** Another user is signed in now, or none. Messages from the last user's machines must not come any more. */
  async changeUser(): Promise<void> {
    this.userChanges++;
    this.dropLink();
    await this.connectNow();
  }

  async subscribe(filter: string, options: { qos: 0 | 1 | 2 } = { qos: 0 }): Promise<void> {
    const start = Date.now();
    await this.requireLink().subscribe(filter, options);
    this.logger.log('[MQTT] 订阅成功', filter, `${Date.now() - start}ms`);
  }

  async unsubscribe(filter: string): Promise<void> {
    await this.requireLink().unsubscribe(filter);
  }

  /** Asks the broker for an answer: after the phone has slept, a dead socket may still look open. */
  async probeLiveness(timeoutMs: number): Promise<boolean> {
    const neverSubscribed = `probe/${Date.now()}/${randomKey(6)}`;
    try {
      await withTimeout(this.unsubscribe(neverSubscribed), timeoutMs);
      return true;
    } catch {
      return false;
    }
  }

  /** To be called whenever the app comes back to the foreground, and when the phone loses its network. */
  readonly revalidate = singleFlight(async () => {
    const { link } = this;
    if (!link?.isConnected) {
      this.logger.log('[MQTT] 回前台：当前未连接，跳过退避立即重连');
    } else if (await this.probeLiveness(FOREGROUND_PROBE_TIMEOUT_MS)) {
      this.logger.log('[MQTT] 回前台：探活通过，连接健康');
      return;
    } else if (link === this.link) {
      this.logger.warn('[MQTT] 回前台：探活超时，判定僵尸连接，主动重建');
      this.dropLink();
    }
    await this.connectNow();
  });

  private async connect(): Promise<void> {
    if (this.link?.isConnected) {
      this.logger.log('[MQTT] 已连接，跳过本次尝试');
      return;
    }
    this.dropLink();
    this.isTrying = true;
    const { userChanges } = this;
    const start = Date.now();
    try {
      // No new attempt is scheduled: the next login connects, and so does the app when it comes back to the foreground.
      if (!(await this.broker.isSignedIn())) {
        this.endTry();
        return this.logger.log('[MQTT] 未登录，不连接');
      }
      // The user's id is requested here to save time, but read again below, as the config may have led to another login.
      const answers = [this.broker.fetchConfig(), this.broker.loadBroker(), this.broker.getUserId()] as const;
      const [config, open] = await Promise.all(answers);
      this.logger.log('[MQTT] 获取凭证成功', `${Date.now() - start}ms`);
      const userId = await this.broker.getUserId();
      if (userChanges !== this.userChanges) return this.connect();
      if (!userId) throw new Error('userInfo is undefined');
      // With a wrong topic no message would ever come, and the last known state would pass for live.
      if (typeof config?.topicPrefix !== 'string') throw new Error('the cloud names no topic');
      this.openLink(open, config, userId);
    } catch (error) {
      if (userChanges !== this.userChanges) return this.connect();
      this.logger.error('[MQTT] 获取凭证失败', failureRecord(error));
      this.scheduleReconnect('fetch-config-failed');
    }
  }

  private openLink(open: OpenBroker, config: BrokerConfig, userId: string): void {
    this.logger.log('[MQTT] 开始建立连接', config.url);
    const start = Date.now();
    const link = open(config, {
      onConnect: () => {
        this.logger.log('[MQTT] 连接成功', `${Date.now() - start}ms`);
        this.reconnectAttempt = 0;
        this.connected.value = true;
        this.emit('connected');
        void this.settleIn(link, `${config.topicPrefix}/user/down/${userId}`);
      },
      onMessage: (topic, payload, packet) => {
        // The broker has stored this message, maybe for days. The current state is asked from the cloud and the machines.
        if (packet.retain) return;
        this.emit('message', topic, payload, packet);
        this.onMessage(topic, payload);
      },
      onClose: () => {
        this.logger.log('[MQTT] 连接关闭');
        this.dropLink();
        this.scheduleReconnect('close');
      },
    });
    this.link = link;
  }

  private async settleIn(link: BrokerLink, topicRoot: string): Promise<void> {
    for (let failures = 1; link === this.link; failures++) {
      try {
        await this.onConnected(topicRoot);
        if (link === this.link) this.endTry();
        return;
      } catch (error) {
        this.logger.error('[MQTT] 连接后初始化失败', failureRecord(error));
        await sleep(retryDelay(failures));
      }
    }
  }

  /** Ends the connection and announces it, so that nothing that came through it passes for live any more. */
  private dropLink(): void {
    const { link } = this;
    this.link = undefined;
    link?.end();
    if (!this.connected.value) return;
    this.connected.value = false;
    this.emit('disconnected');
    this.onDisconnected();
  }

  private endTry(): void {
    this.isTrying = false;
    this.emit('tried');
  }

  private scheduleReconnect(reason: string): void {
    this.endTry();
    if (this.reconnectTimer) return;
    this.reconnectAttempt++;
    const delay = retryDelay(this.reconnectAttempt);
    this.logger.log(`[MQTT] ${delay}ms 后重连`, { attempt: this.reconnectAttempt, reason });
    this.reconnectTimer = setTimeout(() => {
      this.reconnectTimer = undefined;
      void this.attemptConnect();
    }, delay);
  }

  private requireLink(): BrokerLink {
    if (!this.link?.isConnected) throw new Error('MQTT 客户端未连接');
    return this.link;
  }
}
