export type SocketFactory = (url: string) => WebSocket;

export const openWebSocket: SocketFactory = (url) => {
  const socket = new WebSocket(url);
  socket.binaryType = 'arraybuffer';
  return socket;
};

export function isOpen(socket: WebSocket | undefined): boolean {
  return socket !== undefined && socket.readyState === socket.OPEN;
}
