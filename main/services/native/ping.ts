/*
 * Asks the phone to ping a target, either once with a boolean answer or repeatedly until it is
 * stopped. A repeated check leaves its callback in a map under the target, and a later event that
 * names the same target finds and runs it there.
 */
import type { BridgeEvent } from '../../bridge/hub';
import { createLogger } from '../../bridge/logger';
import { gLinkGlobal } from '../../bridge/platform';
import { nativeClient } from '../native-client';

const logger = createLogger('[Ping]');

/** Tells whether an address in the network answers, once or continuously. */
export class PingClient extends nativeClient('xping', {}) {
  /** Called when a target no longer answers. */
  readonly pingHeartCheckInfo = new Map<string, () => void>();

  pingOnceCheck(target: string, timeout?: number): Promise<boolean> {
    return this.request('pingOnceCheck', [target], timeout);
  }

  /** Returns a function that ends the check. */
  pingHeartCheck(
    target: string,
    onTimeout: () => void,
    { maxCount, timeout }: { maxCount: number; timeout: number },
  ): () => void {
    // The target is the only key, so a second check of the same target replaces the first
    // callback.
    this.pingHeartCheckInfo.set(target, onTimeout);
    this.notify('pingHeartCheck', [target, maxCount, timeout], 5000);
    return () => this.pingHeartKillPorcess(target);
  }

  pingHeartKillPorcess(target: string): void {
    logger.log('pingHeartStop -> ', target);
    this.notify('pingHeartStop', [target], 3000);
  }

  isIgnorePingResult(flag: boolean, value?: unknown): void {
    this.notify('isIgnorePingResult', [flag, value], 5000);
  }

  override processEvent({ eventName, data }: BridgeEvent): void {
    if (eventName !== 'pingHeartCheck' || gLinkGlobal.isBrowser()) return;
    // The target is the first item of the data. An event for an unknown target does nothing.
    this.pingHeartCheckInfo.get((data as [target: string])[0])?.();
  }
}
