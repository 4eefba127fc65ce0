import { BusinessError, CheckKey } from '@/common/business-error';
import { EventEmitter } from '@/common/events';
import { failureRecord, failureText } from '@/common/failure-text';
import { buildInstanceId, canonicalExtId } from '@/common/instance-id';
import type { Logger } from '@/common/log';
import { isRecord } from '@/common/records';
import { sleep } from '@/common/timing';
import { nameSet, type ValueOf } from '@/common/value-set';
import {
  type ApiEntry,
  type ApiOperation,
  activityOf,
  type DeviceRequest,
} from '@/ext-framework/contract/device-api';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createLogger } from '@/main/bridge/logger';
import { takeMockSessionRejection } from '../auth/token-auth-mock';
import { FileDownload } from '../files/file-download';
import { FileTransferManager } from '../files/file-transfer-manager';
import { FileUpload } from '../files/file-upload';
import { LivePicture } from '../media/live-picture';
import type { MediaWSManager } from '../media/media-ws-manager';
import type {
  Authenticator,
  ConnectorContext,
  DeviceIdentity,
  Heartbeat,
  InfoFetcher,
  RequestEntry,
  Requester,
  RequestRecord,
  Transport,
} from '../wire/connector-context';
import { APP_CLOSE_CODE, type CloseRecord, closeRecordOf, DisconnectReason } from '../wire/disconnect';
import { isStopDue } from '../wire/late-stops';
import type { ChannelMessage, MessageCodec } from '../wire/message-codec';
import { RequestPipeline } from '../wire/request-pipeline';
import type { SocketFactory } from '../wire/web-socket';
import { createContext } from './create-context';
import { isDeviceReport } from './device-reports';

export const ConnectorEvent = nameSet('CONNECTED', 'DISCONNECTED', 'MQTT_DISCONNECTED');
export type ConnectorEvent = ValueOf<typeof ConnectorEvent>;

const INFO_TIMEOUT = 10_000;
const SESSION_REJECTED = 403;
/** The pause between two looks whether a lost connection may still deliver something. */
const LOOK_MS = 100;

export interface ConnectorConfig {
  /** The machine's address on the LAN. */
  deviceId?: string;
  /** The machine's id in the cloud. */
  onlineDeviceId?: string;
  /** The user waits for this connection, so the machine may ask for its button. */
  interactiveAuth?: boolean;
  device?: DeviceIdentity;
}

export interface ConnectorParts {
  transport: Transport;
  codec: MessageCodec;
  auth: Authenticator;
  heartbeat: Heartbeat;
  requester: Requester;
  /** Sends the entries that name a port of the machine. */
  httpRequester: Requester;
  infoFetcher: InfoFetcher;
  isNewProtocol: boolean;
  enableFileTransfer?: boolean;
  /** The channel is opened and closed from outside, which is told by `notifyConnectionChanged`. */
  passive?: boolean;
  disconnectEventType?: ConnectorEvent;
  fileStreamUrl?: string;
  createSocket?: SocketFactory;
}

/**
 * The connection to one machine over one channel. A LAN connector connects once: after its close another one
 * takes its place. A passive one goes online and offline for as long as it is kept.
 */
export class ProtocolConnector extends EventEmitter<Record<ConnectorEvent, []>> {
  readonly isNewProtocol: boolean;
  readonly passive: boolean;
  readonly fileManager: FileTransferManager | undefined;
  readonly ctx: ConnectorContext;
  readonly logger: Logger;

  /** Takes the machine's reports. */
  messageHandler?: (message: ChannelMessage) => void;
  disconnectHandler?: (close: CloseRecord) => void;

  /** When the machine last gave a sign of life here. */
  heardAt = 0;

  private readonly pipeline: RequestPipeline;
  private readonly disconnectEventType: ConnectorEvent;
  private connectPromise: Promise<void> | undefined;
  private isAuthenticated = false;
  private hasClosed = false;
  private sessionToken: string | undefined;
  private info: DeviceInfo | undefined;
  private readonly picture: LivePicture;

  constructor(
    readonly config: ConnectorConfig,
    private readonly parts: ConnectorParts,
  ) {
    super();
    const { isNewProtocol, passive = false, disconnectEventType = ConnectorEvent.DISCONNECTED } = parts;
    this.isNewProtocol = isNewProtocol;
    this.passive = passive;
    this.disconnectEventType = disconnectEventType;
    this.logger = createLogger(() => this.logPrefix);
    this.pipeline = new RequestPipeline(this);
    this.ctx = createContext(this, parts);
    this.picture = new LivePicture(this, parts.createSocket);
    if (parts.enableFileTransfer) {
      this.fileManager = new FileTransferManager(this, this.getFileStreamUrl(), parts.createSocket);
    }
  }

  get ip(): string {
    return this.config.deviceId ?? '';
  }

  get onlineDeviceId(): string {
    return this.config.onlineDeviceId ?? '';
  }

  get logPrefix(): string {
    if (this.passive) return '[MqttConnector]';
    return `[${this.isNewProtocol ? 'NewConnector' : 'OlderConnector'}(${this.ip})]`;
  }

  get deviceInfo(): DeviceInfo | undefined {
    return this.info;
  }

  set deviceInfo(info: DeviceInfo | undefined) {
    this.info = info && { ...info, extId: canonicalExtId(info.extId) };
  }

  get instanceId(): string {
    return buildInstanceId(this.info?.extId ?? '', this.info?.snCode);
  }

  get isConnected(): boolean {
    return !this.hasClosed && this.parts.transport.isOpen && (this.passive || this.isAuthenticated);
  }

  async connect(): Promise<void> {
    if (this.passive) {
      if (this.isConnected) this.handleConnect();
    } else if (this.connectPromise) {
      this.logger.log('连接进行中，复用');
      await this.connectPromise;
    } else if (this.isConnected) {
      this.logger.log('已连接，跳过');
    } else {
      this.connectPromise = this.establish().finally(() => {
        this.connectPromise = undefined;
      });
      await this.connectPromise;
    }
  }

  disconnect(reason: DisconnectReason): void {
    if (this.passive) {
      throw new Error(
        '[MqttConnector] 不支持主动断开，请通过 mqttClient.updateConnectorOnline(deviceId, false) 触发下线',
      );
    }
    const close = closeRecordOf(reason);
    // When the connection is lost, the next connector takes the live picture over. When the app ends it, the picture ends,
    // too.
    if (close.code === APP_CLOSE_CODE) this.closeMediaStream();
    else this.picture.disconnect();
    if (this.hasClosed) return;
    this.logger.log('设备断开连接', reason);
    this.close(close);
  }

  notifyConnectionChanged(online: boolean, close: CloseRecord): void {
    if (online) this.handleConnect();
    else this.handleClose(close);
  }

  /** The machine was heard on another channel, so this one may be dead. */
  doubt(): void {
    this.parts.heartbeat.doubt?.();
  }

  handleConnect(): void {
    if (!this.passive) this.parts.heartbeat.start(this.ctx);
    this.emit(ConnectorEvent.CONNECTED);
    this.fileManager?.finishLastUnfinishedFileTransfer();
  }

  /** However many ways of closing report it, a LAN connector ends once. */
  handleClose(close: CloseRecord): void {
    if (this.passive) {
      this.emit(this.disconnectEventType);
      this.disconnectHandler?.(close);
      return;
    }
    if (this.hasClosed) {
      this.logger.log('设备断开连接已处理,直接返回');
      return;
    }
    this.hasClosed = true;
    this.emit(this.disconnectEventType);
    this.deviceInfo = undefined;
    this.sessionToken = undefined;
    this.parts.heartbeat.stop();
    this.disconnectHandler?.(close);
    this.fileManager?.resetFileTransfer();
    this.parts.requester.close?.();
  }

  handleMessage(raw: unknown): void {
    this.heardAt = Date.now();
    this.parts.heartbeat.notifyMessage();
    for (const message of this.parts.codec.decode(raw)) {
      try {
        this.takeMessage(message);
      } catch (error) {
        // Not passed on, as the next message may report the end of a job.
        this.logger.error('消息处理失败', failureRecord(error));
      }
    }
  }

  private takeMessage(message: ChannelMessage): void {
    if (!this.hasClosed) this.fileManager?.processFileTransferData(message);
    if (message.type !== 'request') this.parts.requester.handleResponse?.(message);
    else if (!this.hasClosed && isDeviceReport(message, { extId: this.info?.extId, isCloud: this.passive })) {
      this.messageHandler?.(message);
    }
  }

  apiParserNext(entries: ApiEntry[], address: string): Record<string, ApiOperation> {
    return this.pipeline.apiParserNext(entries, address);
  }

  request<T = unknown>(entry: RequestEntry, args?: DeviceRequest): Promise<T> {
    return this.pipeline.request<T>(entry, args);
  }

  /** Sends one request of the pipeline by the way that its entry asks for. */
  async sendRequest(entry: RequestEntry, record: RequestRecord): Promise<unknown> {
    if (this.fileManager && (entry.upload || entry.download)) return this.transferFile(entry, record);
    if (entry.port && record.baseURL) return this.parts.httpRequester.sendRequest(this.ctx, entry, record);
    const { sessionToken } = this;
    const reply = this.isSessionMockDue()
      ? { code: SESSION_REJECTED, message: 'mock session token invalid' }
      : await this.parts.requester.sendRequest(this.ctx, entry, record);
    this.checkSessionTokenRejection(reply);
    const isTurnedAway = sessionToken && isRecord(reply) && reply.code === SESSION_REJECTED;
    if (!isTurnedAway || activityOf(entry, record)) return reply;
    // Thrown, because as a reply it would pass for the machine's own refusal, and a stop would not be repeated.
    throw Object.assign(new Error(failureText(reply)), { code: SESSION_REJECTED });
  }

  setSessionToken(token: string): void {
    this.sessionToken = token;
  }

  /** Every request that follows the authorisation carries its session token. */
  withSessionToken(record: RequestRecord): RequestRecord {
    return this.sessionToken ? { ...record, sessionToken: this.sessionToken } : record;
  }

  checkSessionTokenRejection(reply: unknown): void {
    if (!this.sessionToken || !isRecord(reply) || reply.code !== SESSION_REJECTED) return;
    this.logger.warn('sessionToken 失效/过期（业务请求返回 403），断开连接等待自动重连重新鉴权');
    this.sessionToken = undefined;
    this.disconnect(DisconnectReason.SessionTokenInvalid);
  }

  async assertAddress(): Promise<void> {
    await this.parts.requester.assertAddress?.(this.ctx);
  }

  buildRequestBaseUrl(address: string, port?: string | number): string {
    return this.parts.infoFetcher.buildRequestBaseUrl(address, port);
  }

  getInfo(timeoutMs?: number): Promise<DeviceInfo | undefined> {
    return this.parts.infoFetcher.getInfo(this.ctx, timeoutMs);
  }

  getDeviceLogs(): Promise<Blob | undefined> {
    return this.parts.infoFetcher.getDeviceLogs(this.ctx);
  }

  getFileStreamUrl(): string {
    return this.parts.fileStreamUrl ?? '';
  }

  getMediaStreamUrl(): string {
    return this.getFileStreamUrl().replace('function=file_stream', 'function=media_stream');
  }

  openMediaStream(camera?: string): Promise<void> {
    return this.picture.open(camera);
  }

  closeMediaStream(): void {
    this.picture.close();
  }

  /** Gives the stream away without closing it. */
  releaseMediaStream(): MediaWSManager | undefined {
    return this.picture.release();
  }

  adoptMediaStream(stream: MediaWSManager | undefined): void {
    this.picture.adopt(stream);
  }

  private async establish(): Promise<void> {
    const { transport, auth, infoFetcher, requester } = this.parts;
    transport.onMessage = (data) => this.handleMessage(data);
    transport.onClose = (close) => {
      requester.forgetChanges?.();
      this.handleClose(close);
    };
    try {
      await transport.open();
      this.logger.log('websocket 连接成功');
      await auth.authenticate(this.ctx);
      this.logger.log('认证成功');
      this.isAuthenticated = true;
      const info = await infoFetcher.getInfo(this.ctx, INFO_TIMEOUT);
      if (!info || this.hasClosed) throw new Error('设备信息获取失败');
      this.logger.log('设备信息获取成功');
      this.deviceInfo = info;
      this.handleConnect();
      this.logger.log('连接器连接成功', this.instanceId);
    } catch (error) {
      this.logger.error('连接失败', failureRecord(error));
      this.close({ code: APP_CLOSE_CODE, reason: 'app disconnect' });
      throw error;
    }
  }

  private close(close: CloseRecord): void {
    const { transport, requester } = this.parts;
    const end = () => transport.close(close.code, close.reason);
    const delivered = requester.deliverChanges?.(this.ctx);
    if (delivered) void delivered.then(end);
    else end();
    this.handleClose(close);
  }

  private async transferFile(entry: RequestEntry, record: RequestRecord): Promise<unknown> {
    // The lost connection may also still announce a file of the same name, which would replace this one.
    const isWaiting = () => isStopDue(this.ip) && !this.hasClosed && !record.signal?.aborted;
    while (entry.upload && isWaiting()) await sleep(LOOK_MS);
    // Nobody would close the stream of a transfer that begins now.
    if (this.hasClosed) throw new BusinessError(CheckKey.COMMON_DISCONNECTED, 'device disconnected');
    const socket = this.fileManager!.fileWsManager;
    this.logger.log(entry.upload ? '[文件传输] 开始上传' : '[文件传输] 开始下载');
    const transfer = entry.upload
      ? new FileUpload(this, record, socket)
      : new FileDownload(this, record, socket);
    const result = await transfer.startFileTransfer();
    this.logger.log('[文件传输] 完成');
    return result;
  }

  private isSessionMockDue(): boolean {
    if (!this.sessionToken || !this.deviceInfo || !takeMockSessionRejection()) return false;
    this.logger.log('[mock] session-403 场景生效：本请求按 403 演绎（一次性）');
    return true;
  }
}
