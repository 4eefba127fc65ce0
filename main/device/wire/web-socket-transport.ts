/*
 * Carries messages over one WebSocket, with a promise for the opening and callbacks for what
 * follows. The socket is stored as soon as open() has created it, so close() can also end an
 * attempt that is still connecting. Before open(), close() and send() do nothing.
 */
import { startLimit } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import type { Transport } from './connector-context';
import type { CloseRecord } from './disconnect';
import type { Bytes } from './frame';
import { isOpen, openWebSocket, type SocketFactory } from './web-socket';

const logger = createLogger('[WebSocketTransport]');

const CONNECT_TIMEOUT = 10_000;

export class WebSocketTransport implements Transport {
  onMessage?: (data: unknown) => void;
  onClose?: (close: CloseRecord) => void;
  private socket: WebSocket | undefined;

  constructor(
    private readonly url: string,
    private readonly createSocket: SocketFactory = openWebSocket,
  ) {}

  get isOpen(): boolean {
    return isOpen(this.socket);
  }

  open(): Promise<void> {
    logger.log('开始连接', this.url);
    const socket = this.createSocket(this.url);
    this.socket = socket;
    return new Promise((resolve, reject) => {
      // After the promise is settled, later errors and closes are only logged here. A timeout thus
      // rejects once, and the close event that it causes still reaches onClose.
      let isSettled = false;
      const settle = (line: string, failure?: string) => {
        isSettled = true;
        stopLimit();
        if (!failure) {
          logger.log(line);
          return resolve();
        }
        logger.error(line);
        // After a close event nothing is left to close. After a timeout or an error the attempt is
        // ended, so that it cannot open later.
        if (failure !== 'close') socket.close();
        reject(new Error(failure));
      };
      const stopLimit = startLimit(CONNECT_TIMEOUT, () => settle('连接超时', 'timeout'));
      socket.onopen = () => settle('websocket 连接成功');
      socket.onerror = () => {
        if (isSettled) logger.error('websocket 错误');
        else settle('websocket 连接错误', 'error');
      };
      socket.onclose = (event) => {
        if (isSettled) logger.log('websocket 连接关闭');
        // This also runs for a close before the opening, ahead of the rejection.
        this.onClose?.(event);
        if (!isSettled) settle('websocket 连接关闭（open 前）', 'close');
      };
      socket.onmessage = (event) => this.onMessage?.(event.data);
    });
  }

  close(code: number, reason: string): void {
    this.socket?.close(code, reason);
  }

  send(data: string | Bytes): void {
    this.socket?.send(data);
  }
}
