/*
 * Searches the local network for machines through the native service `xnet` and emits what comes
 * back. `list` and `listMulticast` start a search; the answers arrive later as events in
 * `processEvent`, which brings them into one form and emits "receiver". A listener therefore has
 * to be registered before the search starts.
 */
import { EventEmitter } from '@/common/events';
import { isRecord } from '@/common/records';
import type { BridgeEvent } from '../../bridge/hub';
import { createLogger } from '../../bridge/logger';
import { gLinkGlobal } from '../../bridge/platform';
import { call, nativeClient } from '../native-client';

type Listener = (...values: unknown[]) => void;

const BROADCAST_TARGET = ['224.0.1.77', 20000];

/** Group addresses by port. */
const MULTICAST_GROUPS = {
  5353: ['224.0.0.251'],
  5354: ['224.0.0.252'],
  25353: ['239.0.1.251'],
  25354: ['239.0.1.252'],
};

/** Answers that contain nothing. */
const EMPTY_ANSWERS = ['', '\x0f', '\x0f\x12'];

const logger = createLogger('[Discovery]');

const calls = {
  listMulticast: call(5000, { method: 'sendMulticast', params: () => MULTICAST_GROUPS }),
  ip: call<() => string>(5000, { method: 'getLocalIp', params: () => ({}) }),
};

/** Asks the machines in the phone's network to report. Each answer is emitted as "receiver". */
export class DiscoveryClient extends nativeClient('xnet', calls) {
  private readonly emitter = new EventEmitter();

  on(name: string, listener: Listener): this {
    this.emitter.on(name, listener);
    return this;
  }

  once(name: string, listener: Listener): this {
    this.emitter.once(name, listener);
    return this;
  }

  off(name: string, listener?: Listener): void {
    // Without a listener nothing is removed; the other listeners of that name stay.
    if (listener) this.emitter.off(name, listener);
  }

  emit(name: string, ...values: unknown[]): void {
    this.emitter.emit(name, ...values);
  }

  async list(): Promise<void> {
    // The promise resolves without waiting for machines, so its end does not mean that the search
    // is over.
    this.notify('sendUdpData', BROADCAST_TARGET, 30_000);
  }

  dispose(): true | undefined {
    // In a browser nothing is sent, and true tells the caller so.
    if (gLinkGlobal.isBrowser()) return true;
    this.notify('dispose', [], 5000);
  }

  override processEvent({ eventName, data }: BridgeEvent): void {
    if (eventName === 'listenTcp') {
      logger.log('receiver emit');
      // Here the data is used as the address itself, not as JSON, so it is wrapped into a record
      // like the other answers.
      this.emit('receiver', { ip: data, type: 'UDP' });
    } else if (eventName === 'sendUdpData') {
      this.receive(data);
    } else if (eventName === 'sendMulticast' && data && !EMPTY_ANSWERS.includes(data as string)) {
      this.receive(data);
    }
  }

  private receive(data: unknown): void {
    let answer: unknown;
    try {
      // Text such as 'half {' throws here and is dropped, while 'null' and '5' parse and are
      // stopped by the record check below.
      answer = JSON.parse(data as string);
    } catch (error) {
      logger.warn('dropped an answer that is not JSON', data, error);
      return;
    }
    // Any device in the network may answer, so the data is checked.
    if (isRecord(answer)) this.emit('receiver', answer);
  }
}
