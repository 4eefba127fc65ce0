import type { Logger } from '@/common/log';
import type { ApiEntry, DeviceRequest } from '@/ext-framework/contract/device-api';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { CloseRecord, DisconnectReason } from './disconnect';
import type { Bytes } from './frame';
import type { ChannelMessage } from './message-codec';

/** A machine as the account knows it. */
export interface DeviceIdentity {
  /** Id of the machine in the cloud. */
  deviceId?: string;
  sn?: string;
}

/** What the parts of a connector may use of it. Don't copy the values: they change. */
export interface ConnectorContext {
  readonly ip: string;
  /** The user waits for this connection, so the machine may ask for its button. */
  readonly interactiveAuth: boolean;
  /** The expected machine, if it is one of the account's. Another machine may have had the address before. */
  readonly device: DeviceIdentity | undefined;
  readonly deviceInfo: DeviceInfo | undefined;
  readonly isOpen: boolean;
  readonly isConnected: boolean;
  /** When the machine was last heard on this channel. */
  readonly heardAt: number;
  /** The link is busy with a file, or with the rest of a cancelled one, so answers come late. */
  readonly isLinkBusy: boolean;
  rawSend(data: string | Bytes): void;
  /** Sends a request as the channel's codec writes it, with the session token where one applies. */
  sendFrame(record: RequestRecord): void;
  request<T = unknown>(entry: RequestEntry, args?: DeviceRequest): Promise<T>;
  getInfo(): Promise<DeviceInfo | undefined>;
  disconnect(reason: DisconnectReason): void;
  setSessionToken(token: string): void;
  readonly logger: Logger;
}

/** An entry of a device API table, or a request that the app itself makes and that needs no name. */
export type RequestEntry = Partial<ApiEntry>;

/** One request on its way: the entry's and the call's fields in one record. */
export interface RequestRecord extends DeviceRequest {
  reqId?: number;
  baseURL?: string;
  sessionToken?: string;
  signal?: AbortSignal;
}

export interface Transport {
  readonly isOpen: boolean;
  onMessage?: (data: unknown) => void;
  onClose?: (close: CloseRecord) => void;
  open(): Promise<void>;
  close(code: number, reason: string): void;
  send(data: string | Bytes): void;
}

export interface Authenticator {
  authenticate(context: ConnectorContext): Promise<void>;
}

export interface Requester {
  sendRequest(context: ConnectorContext, entry: RequestEntry, record: RequestRecord): Promise<unknown>;
  /** For callers that send orders to the machine's address themselves: fails if another machine has the address now. */
  assertAddress?(context: ConnectorContext): Promise<void>;
  /** Takes the replies that arrive as messages. */
  handleResponse?(message: ChannelMessage): void;
  /** Called when the channel is given up. If it may still deliver a stop, its socket stays open until this settles. */
  deliverChanges?(context: ConnectorContext): Promise<void> | undefined;
  /** The socket has ended, so nothing that was sent can still arrive. */
  forgetChanges?(): void;
  /** The channel is gone: all open requests fail now. */
  close?(): void;
}

export interface Heartbeat {
  start(context: ConnectorContext): void;
  stop(): void;
  /** Called for every piece of data that arrives. */
  notifyMessage(): void;
  /** The channel may be dead and should be tested. */
  doubt?(): void;
}

/** None of these fails: without an answer they return undefined. */
export interface InfoFetcher {
  getInfo(context: ConnectorContext, timeoutMs?: number): Promise<DeviceInfo | undefined>;
  getDeviceLogs(context: ConnectorContext): Promise<Blob | undefined>;
  buildRequestBaseUrl(address: string, port?: string | number): string;
}
