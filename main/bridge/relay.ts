import { dispatchNativeMessage, type MiddleCenter, middleCenter } from './hub';
import { logger } from './logger';
import { setNativeEnvironment } from './platform';

declare global {
  /** The host of the phone to which a page outside of the app is linked. */
  var serverIp: string | undefined;
}

export const RELAY_PORT = 9527;
export const RECONNECT_MS = 5000;

export type OpenSocket = (address: string) => WebSocket;

interface RelayOptions {
  /** The name of this page for the phone. */
  client?: string;
  hub?: MiddleCenter;
  openSocket?: OpenSocket;
}

/**
 * Links the hub to a phone from outside of the app. `address` is a host or a whole "ws://" address. Without it the page
 * stays linked to the app around it.
 */
export function initBridge(
  address?: string,
  onOpen?: () => void,
  onClose?: () => void,
  { client, hub = middleCenter, openSocket = (url) => new WebSocket(url) }: RelayOptions = {},
): void {
  setNativeEnvironment(!address);
  if (!address) return;
  const url = address.startsWith('ws://') ? address : `ws://${address}:${RELAY_PORT}`;
  globalThis.serverIp = url.slice('ws://'.length, url.lastIndexOf(':'));
  logger.log('serverIp', globalThis.serverIp);

  const socket = openSocket(url);
  socket.onopen = onOpen ?? null;
  socket.onclose = onClose ?? null;
  socket.onmessage = ({ data }) => dispatchNativeMessage(data, hub);
  hub.delegate = {
    request(request) {
      if (socket.readyState === socket.OPEN) socket.send(JSON.stringify({ ...request, url, client }));
      else logger.log('websocket', '连接还没建立成功');
    },
  };
}
