import { md5 } from '@noble/hashes/legacy.js';
import { toHex } from '@/common/bytes';
import { createRestartableTimeout } from '@/common/timing';
import type { RequestRecord } from '../wire/connector-context';
import type { Bytes } from '../wire/frame';
import { type DeviceFinish, FileTransfer } from './file-transfer';
import { buildWindowRequest, DATA, readData, readOffset } from './packets';
import { FileTransferCode, type TransferResult } from './transfer-codes';
import type { TransferConnector } from './transfer-connector';
import type { WSManager } from './ws-manager';

const WINDOW_SIZE = 1024 * 1024;
const DATA_WAIT = 5000;
const MAX_DATA_WAITS = 3;
/** Received data is moved to the browser's file storage in pieces of this size. */
const PIECE_SIZE = 8 * 1024 * 1024;

/** A file from the machine. The app requests one window of it after another. */
export class FileDownload extends FileTransfer {
  protected override readonly failureText = 'startFileTransfer error';
  private readonly digest = md5.create();
  private readonly pieces: Blob[] = [];
  private received: Bytes[] = [];
  private currentOffset = 0;
  private windowEndOffset = 0;
  private timeoutTime = 0;
  private readonly waitDataTimer = createRestartableTimeout(() => this.onDataLate(), DATA_WAIT);

  constructor(connector: TransferConnector, record: RequestRecord, socket: WSManager) {
    super(connector, record, socket, '下载');
  }

  override receiveData(packet: Bytes): void {
    if (packet[0] !== DATA) return;
    const offset = readOffset(packet);
    if (offset !== this.currentOffset || offset >= this.windowEndOffset) {
      this.logger.error('offset not match', offset, this.currentOffset);
      // After a network gap the machine may send a window twice. Over a slow link that takes a while, so the wait starts
      // anew.
      if (offset < this.currentOffset) this.waitDataTimer.start(true);
      return;
    }
    this.timeoutTime = 0;
    this.write(readData(packet).subarray(0, this.metadata.filesize - offset));
    if (this.currentOffset === this.metadata.filesize) this.complete();
    else if (this.currentOffset >= this.windowEndOffset) this.requestWindow();
    else this.waitDataTimer.start(true);
  }

  override receiveFinishData(finish: DeviceFinish): void {
    this.logger.log('receiveFinishData', finish);
    this.endByDevice({ code: FileTransferCode.Canceled, message: 'device canceled' });
  }

  protected override async run(): Promise<void> {
    if (!(await this.openChannel('download', {}))) return;
    if (this.metadata.filesize === 0) this.complete();
    else this.requestWindow();
  }

  protected override release(): void {
    this.waitDataTimer.stop();
  }

  protected override async finish({ code, message }: TransferResult): Promise<void> {
    this.logger.log('finishFileTransfer', code, message);
    const told = this.control.finish!({ data: { code, message, channel: this.channel } });
    const isLate = code === FileTransferCode.Timeout || code === FileTransferCode.ReceiveDataTimeout;
    // Closes the stream to free the machine's queue, unless another file is on its way, such as a job. On a slow link this
    // file's requests may only have waited behind that one.
    if (isLate && !this.connector.fileManager?.isTransferring) {
      this.logger.log('超时，关闭文件流连接以释放设备发送队列');
      this.socket.disconnect();
    }
    await told.catch((error) => this.logger.error('finishFileTransfer error', error));
  }

  private requestWindow(): void {
    const offset = this.currentOffset;
    const length = Math.min(WINDOW_SIZE, this.metadata.filesize - offset);
    this.windowEndOffset = offset + length;
    this.logger.log('requestWindowData', offset, length, this.windowEndOffset);
    this.waitDataTimer.start(true);
    this.socket.send(buildWindowRequest(this.channel, offset, length));
  }

  private onDataLate(): void {
    this.timeoutTime++;
    if (this.timeoutTime < MAX_DATA_WAITS) this.requestWindow();
    else this.end({ code: FileTransferCode.ReceiveDataTimeout, message: 'timeout' });
  }

  private write(data: Bytes): void {
    const total = this.metadata.filesize;
    this.digest.update(data);
    this.received.push(data);
    this.currentOffset += data.length;
    if (data.length) this.goOn();
    if (Math.floor(this.currentOffset / PIECE_SIZE) > this.pieces.length) {
      this.pieces.push(new Blob(this.received));
      this.received = [];
    }
    const progress = this.currentOffset / total;
    const event = { loaded: this.currentOffset, total, progress, bytes: data.length, lengthComputable: true };
    this.record.onDownloadProgress?.(event);
  }

  /** The machine is told of a success once it has sent everything. Whether the digest is right only matters to the app. */
  private complete(): void {
    const told = { code: FileTransferCode.Success, message: 'success' };
    const digest = toHex(this.digest.digest());
    this.logger.log('check md5', digest, this.metadata.digestdata);
    if (digest === this.metadata.digestdata) this.end(this.readFile(), told);
    else this.end({ code: FileTransferCode.VerificationFailed, message: 'md5 not match' }, told);
  }

  private async readFile(): Promise<Blob | TransferResult> {
    const file = new Blob([...this.pieces, ...this.received]);
    if (this.record.responseType === 'blob') return file;
    const text = await file.text();
    return { code: FileTransferCode.Success, message: 'success', data: this.parse(text) };
  }

  private parse(text: string): unknown {
    try {
      return JSON.parse(text);
    } catch (error) {
      this.logger.log('JSON.parse error', error);
      return text;
    }
  }
}
