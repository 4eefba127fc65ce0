import { startLimit } from '@/common/timing';
import { logger } from './logger';
import { gLinkGlobal } from './platform';

/** One call to one native service, as it goes over the wire. */
export interface BridgeRequest {
  id: number;
  service: string;
  method: string;
  params: unknown;
  /** Relay only: the address the request goes out on. */
  url?: string;
  /** Relay only: the page's id. */
  client?: string;
}

export interface BridgeResponse {
  id?: number;
  /** Exactly 0 is success. */
  code: unknown;
  data?: unknown;
  message?: string;
}

/** What a native service sends on its own. */
export interface BridgeEvent<T = unknown> {
  service: string;
  eventName: string;
  data: T;
}

/** The way to the native side. */
export interface BridgeDelegate {
  request(request: BridgeRequest): void;
}

export interface ServiceClient {
  readonly serviceName: string;
  processEvent(event: BridgeEvent): void;
}

interface Call {
  service: string;
  method: string;
  params?: unknown;
  /** Milliseconds, 0 included; without it the call waits until the answer comes. */
  timeout?: number;
  /** Called when the native side has answered, maybe long after the call has failed. */
  onAnswer?(): void;
}

interface PendingCall {
  resolve(data: unknown): void;
  reject(message: unknown): void;
  stopLimit?(): void;
}

/** The failure of a call whose time is up. The native side may still be working on it. */
export const NO_ANSWER = '原生处理超时';

/** Numbers the page's calls to the native side, keeps them until they are answered, and routes its events. */
export class MiddleCenter {
  /** Without a delegate, calls are never sent and fail when their time is up. */
  delegate?: BridgeDelegate;
  readonly gLinkMapRequest = new Map<number, PendingCall>();
  private readonly onAnswers = new Map<number | undefined, () => void>();
  readonly serviceMap = new Map<string, ServiceClient>();
  count = 0;

  request<T>({ service, method, params = {}, timeout, onAnswer }: Call): Promise<T> {
    const id = ++this.count;
    if (onAnswer) this.onAnswers.set(id, onAnswer);
    return new Promise<unknown>((resolve, reject) => {
      const call: PendingCall = { resolve, reject };
      this.gLinkMapRequest.set(id, call);
      if (timeout !== undefined) {
        call.stopLimit = startLimit(timeout, () => this.responseTimeOut(id, NO_ANSWER));
      }
      this.delegate?.request({ id, service, method, params });
    }) as Promise<T>;
  }

  onResponse(response: BridgeResponse | string): void {
    const { id, code, data, message } = (
      typeof response === 'string' ? JSON.parse(response) : response
    ) as BridgeResponse;
    this.onAnswers.get(id)?.();
    this.onAnswers.delete(id);
    const call = this.take(id);
    if (!call) return;
    if (code === gLinkGlobal.LinkResponseCode.success) {
      call.resolve(data);
    } else {
      logger.error('原生处理失败: msgId=', id, '错误提示：', message);
      call.reject(message);
    }
  }

  processEvent(event: BridgeEvent): void {
    this.serviceMap.get(event.service)?.processEvent(event);
  }

  responseTimeOut(id: number, message: string): void {
    this.responseReject(id, message);
  }

  responseReject(id: number, message: string): void {
    const call = this.take(id);
    if (!call) return;
    logger.error('原生处理超时: msgId=', id, ', 错误提示：', message);
    call.reject(message);
  }

  /** A later client of the same service takes the earlier one's place. */
  registerService(clients: ServiceClient[]): void {
    for (const client of clients) this.serviceMap.set(client.serviceName, client);
  }

  private take(id: number | undefined): PendingCall | undefined {
    if (id === undefined) return undefined;
    const call = this.gLinkMapRequest.get(id);
    this.gLinkMapRequest.delete(id);
    call?.stopLimit?.();
    return call;
  }
}

/** The page's hub. */
export const middleCenter = new MiddleCenter();

/** The client of one native service. */
export class DMService implements ServiceClient {
  readonly middleCenter: MiddleCenter;

  constructor(
    readonly serviceName: string,
    hub = middleCenter,
  ) {
    this.middleCenter = hub;
    hub.registerService([this]);
  }

  readonly request = <T = unknown>(method: string, params: unknown = {}, timeout?: number): Promise<T> =>
    this.middleCenter.request<T>({ service: this.serviceName, method, params, timeout });

  /** Sends without waiting: nobody hears of a failure but the log. */
  readonly notify = (method: string, params?: unknown, timeout?: number): void => {
    this.request(method, params, timeout).catch(() => undefined);
  };

  /** A client whose service sends events has to override this. */
  processEvent(_event: BridgeEvent): void {
    throw new Error('Method not implemented.');
  }
}

/** Takes whatever the native side sends: an answer, an answer in an envelope, or an event. */
export function dispatchNativeMessage(message: string | object, hub = middleCenter): void {
  const received = typeof message === 'string' ? JSON.parse(message) : message;
  if (received.type === 'response') hub.onResponse(received.data);
  else if (received.type === gLinkGlobal.LinkReponseType.common) hub.onResponse(received);
  else hub.processEvent(received.data);
}
