import type { Logger } from '@/common/log';
import { createRestartableTimeout, type RestartableTimeout } from '@/common/timing';
import type { ApiEntry, ApiOperation } from '@/ext-framework/contract/device-api';
import { createLogger } from '@/main/bridge/logger';
import type { RequestRecord } from '../wire/connector-context';
import type { Bytes } from '../wire/frame';
import { failureCode } from '../wire/request-error';
import type { FileTransferManager } from './file-transfer-manager';
import { FileTransferCode, type TransferResult } from './transfer-codes';
import type { TransferConnector } from './transfer-connector';
import type { WSManager } from './ws-manager';

const DEFAULT_PACKET_SIZE = 64 * 1024;
const DIGEST_MD5 = 1;
const MAX_CHANNEL_ATTEMPTS = 5;

const CONTROL_ENTRIES: ApiEntry[] = [
  { name: 'upload', url: '/v1/filetransfer/upload', method: 'PUT' },
  { name: 'download', url: '/v1/filetransfer/download', method: 'PUT' },
  { name: 'finish', url: '/v1/filetransfer/finish', method: 'PUT' },
];

export interface TransferMetadata {
  channel?: number;
  packetsize: number;
  filesize: number;
  digesttype: number;
  digestdata: string;
}

/** The message by which the machine ends a transfer itself. */
export interface DeviceFinish {
  channel: number;
  code: number;
  message?: string;
}

/**
 * One file on its way. It ends once, by whatever comes first: all data has arrived, the machine or the user ends it, its
 * time is up, or the stream breaks. It never throws: every ending is a result.
 */
export abstract class FileTransfer {
  channel: number;
  protected metadata: TransferMetadata = {
    packetsize: DEFAULT_PACKET_SIZE,
    filesize: 0,
    digesttype: DIGEST_MD5,
    digestdata: '',
  };
  protected aborted = false;
  protected readonly logger: Logger;
  protected readonly control: Record<string, ApiOperation>;
  private readonly manager: FileTransferManager;
  private settle: (result: unknown) => void = () => {};
  private limit?: RestartableTimeout;

  constructor(
    protected readonly connector: TransferConnector,
    protected readonly record: RequestRecord,
    protected readonly socket: WSManager,
    label: string,
  ) {
    this.manager = connector.fileManager!;
    this.channel = this.manager.generateChannel();
    this.control = connector.apiParserNext(CONTROL_ENTRIES, connector.ip);
    this.logger = createLogger(() => `[${label}(${this.channel})]:`);
  }

  async startFileTransfer(): Promise<unknown> {
    const { signal, timeout } = this.record;
    const result = new Promise<unknown>((resolve) => {
      this.settle = resolve;
    });
    const onAbort = () => this.end({ code: FileTransferCode.Canceled, message: 'canceled by user' });
    const onDisconnect = () => {
      this.logger.log('websocket disconnected');
      this.end({ code: FileTransferCode.Disconnected, message: 'websocket disconnected' });
    };
    const onTimeout = () => this.end({ code: FileTransferCode.Timeout, message: 'timeout' });
    if (timeout) this.limit = createRestartableTimeout(onTimeout, timeout);
    this.limit?.start();
    signal?.addEventListener('abort', onAbort);
    if (signal?.aborted) onAbort();
    else void this.start();
    // Only now, as the start gives up a former socket that is still closing. That end doesn't concern this file.
    this.socket.on('disconnect', onDisconnect);
    try {
      return await result;
    } finally {
      this.limit?.stop();
      signal?.removeEventListener('abort', onAbort);
      this.socket.off('disconnect', onDisconnect);
    }
  }

  /** A packet of the file stream for this channel. */
  abstract receiveData(packet: Bytes): void;
  abstract receiveFinishData(finish: DeviceFinish): void;
  /** The message of a transfer that failed in the app. */
  protected abstract readonly failureText: string;
  /** Opens the channel and starts the transfer. The stream is already connected. */
  protected abstract run(): Promise<void>;
  /** Frees timers and files. */
  protected abstract release(): void;
  /** Tells the machine how the transfer ended. */
  protected abstract finish(ending: TransferResult): Promise<void>;

  protected get file(): { filetype: unknown; filename: unknown } {
    const { params = {} } = this.record;
    return { filetype: params.filetype ?? params.fileType, filename: params.filename ?? params.fileName };
  }

  /**
   * Asks the machine to open a channel for the file. If the machine says that the channel is in use, another one is tried.
   * Returns false if the transfer has ended meanwhile.
   */
  protected async openChannel(
    operation: 'upload' | 'download',
    request: Partial<TransferMetadata>,
  ): Promise<boolean> {
    const { packetsize, digesttype } = this.metadata;
    for (let attempt = 1; ; attempt++) {
      if (this.aborted) return false;
      if (this.manager.getFileTransfer(this.channel)) this.channel = this.manager.generateChannel();
      this.manager.setFileTransfer(this.channel, this);
      try {
        const data = { ...this.file, digesttype, packetsize, ...request, channel: this.channel };
        const reply = await this.control[operation]!<TransferMetadata>({ data });
        this.logger.log(`${operation} result`, reply);
        if (this.aborted) return false;
        // With a packet size of 0 the transfer would never end.
        const isUsable = reply.packetsize >= 1;
        this.metadata = { ...this.metadata, ...reply, packetsize: isUsable ? reply.packetsize : packetsize };
        break;
      } catch (error) {
        if (this.aborted) return false;
        this.logger.error(`${operation} error`, error);
        const code = failureCode(error);
        // A machine that is only slow has opened the channel, and must be told of the end. So the channel stays registered.
        if (code === 'timeout') throw error;
        this.manager.removeFileTransfer(this.channel);
        const isOccupied = code === FileTransferCode.ChannelOccupied;
        if (!isOccupied || attempt === MAX_CHANNEL_ATTEMPTS) throw error;
        this.channel = this.manager.generateChannel();
        this.logger.log('channel occupied', this.channel);
      }
    }
    const { channel = this.channel } = this.metadata;
    if (channel === this.channel) return true;
    this.end({ code: FileTransferCode.AppInternalError, message: 'channel not match' });
    return false;
  }

  /** Starts the time limit anew whenever the file gets on, as a large file may take longer over a slow network. */
  protected goOn(): void {
    if (!this.aborted) this.limit?.start(true);
  }

  /** Ends the transfer, unless it has ended already. If the channel is open, the machine gets `told` as the result. */
  protected end(result: unknown, told = result as TransferResult): void {
    if (this.aborted) return;
    if (this.close()) void this.finish(told);
    this.settle(result);
  }

  /** Ends the transfer after the machine has ended it. */
  protected endByDevice(result: unknown): void {
    if (this.aborted) return;
    this.close();
    this.settle(result);
  }

  private async start(): Promise<void> {
    try {
      await this.socket.createConnection();
    } catch (error) {
      this.end({ code: FileTransferCode.Disconnected, message: (error as Error).message });
      return;
    }
    try {
      await this.run();
    } catch (error) {
      this.end({ code: FileTransferCode.AppInternalError, message: this.failureText, data: error });
    }
  }

  /** Returns whether the channel was open until now. */
  private close(): boolean {
    const isOpen = this.manager.getFileTransfer(this.channel) === this;
    this.aborted = true;
    this.release();
    if (isOpen) this.manager.removeFileTransfer(this.channel);
    return isOpen;
  }
}
