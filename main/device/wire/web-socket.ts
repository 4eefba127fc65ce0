import type { Bytes } from './frame';

export type SocketFactory = (url: string) => WebSocket;

export const openWebSocket: SocketFactory = (url) => {
  const socket = new WebSocket(url);
  socket.binaryType = 'arraybuffer';
  return socket;
};

export function isOpen(socket: WebSocket | undefined): boolean {
  return socket !== undefined && socket.readyState === socket.OPEN;
}

/** The bytes of a binary message, without a copy; nothing for a text. */
export function binaryOf(data: unknown): Bytes | undefined {
  if (data instanceof ArrayBuffer) return new Uint8Array(data);
  if (!ArrayBuffer.isView(data)) return undefined;
  return new Uint8Array(data.buffer as ArrayBuffer, data.byteOffset, data.byteLength);
}
