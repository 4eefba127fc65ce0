import { createRestartableTimeout, sleep } from '@/common/timing';
import type { RequestRecord } from '../wire/connector-context';
import { failureCode } from '../wire/request-error';
import { createEventTurns, type EventTurns } from './event-turns';
import { FileCursor } from './file-cursor';
import { type DeviceFinish, FileTransfer } from './file-transfer';
import { calculateChunkMD5 } from './md5';
import { buildDataPacket, readOffset, readWindowLength, WINDOW_REQUEST } from './packets';
import { FileTransferCode, type TransferResult } from './transfer-codes';
import type { TransferConnector } from './transfer-connector';
import type { WSManager } from './ws-manager';

const REQUEST_WAIT = 10_000;
const MAX_REQUEST_WAITS = 5;
/** With more than this waiting in the socket, the upload pauses, so that memory doesn't grow with the file. */
const MAX_BUFFERED = 4 * 1024 * 1024;
const CATCH_UP_MS = 4;

interface FileWindow {
  offset: number;
  end: number;
}

function toFile(data: unknown): Blob {
  if (data instanceof Blob) return data;
  if (typeof data === 'string' || data instanceof ArrayBuffer || ArrayBuffer.isView(data)) {
    return new Blob([data as BlobPart]);
  }
  throw new Error('no file to upload');
}

/** A file to the machine. The machine requests one window after another, and ends the transfer itself. */
export class FileUpload extends FileTransfer {
  protected override readonly failureText = 'startUploadFile error';
  private fileData = new Blob();
  private cursor = new FileCursor(this.fileData);
  private isOpen = false;
  private isSending = false;
  /** How far into the file the upload has got so far. */
  private reached = 0;
  /** The last window that the machine has requested, until it is sent. */
  private newWindowData: FileWindow | undefined;
  private requestWaits = 0;
  private readonly waitRequestTimer = createRestartableTimeout(() => {
    // Over a slow link the last window may still be on its way, first in the socket and then in the phone's network. So the
    // waits only count once the socket is empty, and several are allowed.
    this.requestWaits = this.socket.bufferedAmount ? 0 : this.requestWaits + 1;
    if (this.requestWaits < MAX_REQUEST_WAITS) this.waitRequestTimer.start();
    else this.end({ code: FileTransferCode.ReceiveDataTimeout, message: 'waitRequestTimer timeout' });
  }, REQUEST_WAIT);

  constructor(connector: TransferConnector, record: RequestRecord, socket: WSManager) {
    super(connector, record, socket, '上传');
  }

  override receiveData(packet: Uint8Array): void {
    if (packet[0] !== WINDOW_REQUEST) return;
    this.waitRequestTimer.stop();
    this.requestWaits = 0;
    const offset = readOffset(packet);
    const end = Math.min(offset + readWindowLength(packet), this.fileData.size);
    this.logger.log('receiveData', offset, end - offset, end);
    this.newWindowData = { offset, end };
    if (this.isOpen) this.sendWindows();
  }

  override receiveFinishData(finish: DeviceFinish): void {
    this.logger.log('receiveFinishData', finish);
    this.endByDevice(finish);
    if (finish.code !== FileTransferCode.ReceiveDataTimeout) return;
    this.logger.log('disconnect');
    this.socket.disconnect();
  }

  protected override async run(): Promise<void> {
    this.fileData = toFile(this.record.data);
    this.cursor = new FileCursor(this.fileData);
    const digestdata = await calculateChunkMD5(this.fileData);
    this.isOpen = await this.openChannel('upload', { filesize: this.fileData.size, digestdata });
    if (!this.isOpen) return;
    // The machine's first request comes over another socket, and may arrive before its answer.
    if (this.newWindowData) this.sendWindows();
    else this.waitRequestTimer.start(true);
  }

  protected override release(): void {
    this.cursor.close();
    this.waitRequestTimer.stop();
  }

  protected override async finish({ code, message }: TransferResult): Promise<void> {
    const { channel } = this;
    this.logger.log('finish', code, message);
    // Noted before the request is sent: if that is lost, the next connection may be open before this one notices.
    this.connector.fileManager?.saveUnfinishedChannel(channel);
    if (!this.connector.isConnected) {
      this.logger.error('finishFileTransfer device unconnected!');
      return;
    }
    try {
      await this.control.finish!({ data: { code, message, channel } });
    } catch (error) {
      this.logger.error('finish error', error);
      const wasHeard = failureCode(error) !== 'timeout' && this.connector.isConnected;
      if (!wasHeard) {
        this.logger.error('finishFileTransfer timeout');
        return;
      }
    }
    this.connector.fileManager?.forgetUnfinishedChannel(channel);
  }

  private sendWindows(): void {
    if (this.isSending) return;
    this.isSending = true;
    this.sendRequested()
      .catch((error) =>
        this.end({ code: FileTransferCode.AppInternalError, message: 'sendWindowData error', data: error }),
      )
      .finally(() => {
        this.isSending = false;
      });
  }

  private async sendRequested(): Promise<void> {
    const turns = createEventTurns();
    try {
      let end = 0;
      while (this.newWindowData && !this.aborted) {
        const requested = this.newWindowData;
        this.newWindowData = undefined;
        end = requested.end;
        this.logger.log('sendWindowData', requested.offset, end);
        await this.sendWindow(requested, turns);
      }
      if (end < this.fileData.size && !this.aborted) this.waitRequestTimer.start(true);
    } finally {
      turns.end();
    }
  }

  /** Stops as soon as the machine requests another window. */
  private async sendWindow({ offset, end }: FileWindow, turns: EventTurns): Promise<void> {
    const isWanted = () => !this.aborted && !this.newWindowData;
    for (let at = offset; at < end && isWanted(); ) {
      const data = await this.cursor.read(at, Math.min(this.metadata.packetsize, end - at));
      if (!isWanted()) return;
      this.socket.send(buildDataPacket(this.channel, at, data));
      at += data.length;
      this.report(at, data.length);
      await turns.next();
      while (this.socket.bufferedAmount > MAX_BUFFERED && !this.aborted) await sleep(CATCH_UP_MS);
    }
  }

  private report(loaded: number, bytes: number): void {
    // The machine may request the same part again and again. Only new parts extend the time limit.
    if (loaded > this.reached) this.goOn();
    this.reached = Math.max(this.reached, loaded);
    const total = this.fileData.size;
    const event = { loaded, total, progress: loaded / total, bytes, lengthComputable: true };
    this.record.onUploadProgress?.(event);
  }
}
