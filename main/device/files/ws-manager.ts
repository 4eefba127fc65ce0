import { startLimit } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import type { Bytes } from '../wire/frame';
import { PONG, StreamSocket } from '../wire/stream-socket';
import type { SocketFactory } from '../wire/web-socket';
import type { TransferConnector } from './transfer-connector';

const logger = createLogger('[文件流]');

const PONG_WAIT = 5000;
const MAX_TEST_PINGS = 2;
/** More than the test pings, as older machines don't answer these. */
const MAX_MISSED_PONGS = 3;

/** The file stream of one machine, shared by all its transfers. */
export class WSManager extends StreamSocket {
  isSupportPing = false;
  private pingTimeoutCount = 0;
  private testPings = 0;
  /** How many bytes had left at the last missed pong, or when the machine was last heard. */
  private lastDeparted = 0;
  private stopPongLimit = () => {};

  constructor(
    private readonly connector: TransferConnector,
    url: string,
    createSocket?: SocketFactory,
  ) {
    super(url, { logger, prefix: `[WSManager(${connector.ip})]:`, createSocket });
  }

  disconnect(): void {
    const wasOpened = this.hasSocket;
    const error = new Error(`${this.prefix} websocket disconnected`);
    this.release(error);
    if (wasOpened) this.emit('disconnect', error);
  }

  protected override onOpen(): void {
    this.isSupportPing = false;
    this.pingTimeoutCount = 0;
    this.testPings = 0;
    this.testPing();
  }

  protected override onPayload(payload: Bytes): void {
    this.pingTimeoutCount = 0;
    this.lastDeparted = this.departed;
    if (payload[0] === PONG) this.onPong();
    else this.connector.fileManager?.getFileTransfer(payload[1]!)?.receiveData(payload);
  }

  protected override sendPing(): void {
    super.sendPing();
    this.logger.log(`${this.prefix} ping: sendPing`);
    this.stopPongLimit = startLimit(PONG_WAIT, () => this.onPongMissed());
  }

  protected override release(error: Error): void {
    this.stopPongLimit();
    super.release(error);
  }

  private testPing(): void {
    this.testPings++;
    this.sendPing();
  }

  private onPong(): void {
    this.stopPongLimit();
    this.logger.log(`${this.prefix} ping: receivePong`);
    if (this.isSupportPing) return;
    this.isSupportPing = true;
    this.logger.log(`${this.prefix} checkSupportPing`, true);
    this.pingTimer.start();
  }

  private onPongMissed(): void {
    // Over a slow link the ping itself may still wait behind a large file. Then the pong doesn't count as missed.
    const isOnItsWay = this.bufferedAmount > 0 && this.departed > this.lastDeparted;
    this.lastDeparted = this.departed;
    if (!isOnItsWay) this.pingTimeoutCount++;
    this.logger.log(`${this.prefix} ping: pingTimeoutCount`, this.pingTimeoutCount);
    if (this.pingTimeoutCount >= MAX_MISSED_PONGS) this.disconnect();
    else if (this.isSupportPing) return;
    else if (this.testPings < MAX_TEST_PINGS) this.testPing();
    else this.logger.log(`${this.prefix} checkSupportPing`, false);
  }
}
