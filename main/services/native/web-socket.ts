/*
 * Opens, feeds and closes sockets by native calls and passes their events to listeners in the
 * page. An event finds its listener only by the url in its data.
 */
import type { BridgeEvent } from '../../bridge/hub';
import { call, nativeClient } from '../native-client';

type Listener = (event: BridgeEvent) => void;

const calls = {
  createSocket: call<(options: unknown) => unknown>(5000),
  send: call<(a: unknown, b: unknown) => unknown>(5000),
  close: call<(a: unknown, b: unknown, c: unknown) => unknown>(5000),
};

/** Sockets that the phone opens for the page. */
export class WebSocketClient extends nativeClient('xwebsocket', calls) {
  /** One listener for each socket address. */
  readonly eventMap = new Map<string, Listener>();

  addEventListener(url: string, listener: Listener): void {
    // A second listener for the same url replaces the first.
    this.eventMap.set(url, listener);
  }

  removeEventListener(url: string): void {
    this.eventMap.delete(url);
  }

  override processEvent(event: BridgeEvent): void {
    // Events without a listener are dropped, so add the listener before the socket is created.
    this.eventMap.get((event.data as { url: string }).url)?.(event);
  }
}
