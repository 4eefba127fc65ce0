import { hasPassed } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { DELIVERY_MS } from '../wire/late-stops';
import type { ChannelMessage } from '../wire/message-codec';
import type { SocketFactory } from '../wire/web-socket';
import type { FileTransfer } from './file-transfer';
import { FileTransferCode } from './transfer-codes';
import type { TransferConnector } from './transfer-connector';
import { WSManager } from './ws-manager';

const logger = createLogger('[FileTransferManager]');

const MAX_TRANSFERS = 255;
const LATE_FINISH_TIMEOUT = 5000;

/** By address: channels that a machine still holds open, because the end of a transfer did not reach it. */
const unfinishedChannels = new Map<string, number[]>();

/** The transfers of one connector, told apart by their channel number. */
export class FileTransferManager {
  readonly fileWsManager: WSManager;
  private readonly fileTransferMap = new Map<number, FileTransfer>();
  private endedAt = -Infinity;

  constructor(
    private readonly connector: TransferConnector,
    fileStreamUrl: string,
    createSocket?: SocketFactory,
  ) {
    this.fileWsManager = new WSManager(connector, fileStreamUrl, createSocket);
  }

  get isTransferring(): boolean {
    return this.fileTransferMap.size > 0;
  }

  /** Also true for a while after a file was cancelled: what is left of it in a slow network delays all answers. */
  get isLinkBusy(): boolean {
    return this.isTransferring || !hasPassed(DELIVERY_MS, this.endedAt);
  }

  generateChannel(): number {
    if (this.fileTransferMap.size >= MAX_TRANSFERS) throw new Error('channel is full');
    let channel: number;
    do channel = Math.floor(Math.random() * 256);
    while (this.fileTransferMap.has(channel));
    logger.log('generateChannel', channel);
    return channel;
  }

  setFileTransfer(channel: number, transfer: FileTransfer): void {
    this.fileTransferMap.set(channel, transfer);
  }

  getFileTransfer(channel: number): FileTransfer | undefined {
    return this.fileTransferMap.get(channel);
  }

  removeFileTransfer(channel: number): void {
    this.fileTransferMap.delete(channel);
    this.endedAt = Date.now();
  }

  /** Finds the messages in which the machine itself ends a transfer. */
  processFileTransferData({ type, url, data }: ChannelMessage): void {
    if (type !== 'request' || !url?.endsWith('/filetransfer/finish')) return;
    const finish = data as { channel: number; code: number; message?: string };
    this.getFileTransfer(finish?.channel)?.receiveFinishData(finish);
  }

  /** Called when the connector has closed. */
  resetFileTransfer(): void {
    logger.log('resetFileTransfer', this.connector.ip);
    this.fileWsManager.disconnect();
    this.fileTransferMap.clear();
  }

  saveUnfinishedChannel(channel: number): void {
    const { ip } = this.connector;
    unfinishedChannels.set(ip, [...(unfinishedChannels.get(ip) ?? []), channel]);
  }

  /** Called when the machine has been told of the end. */
  forgetUnfinishedChannel(channel: number): void {
    const { ip } = this.connector;
    const others = unfinishedChannels.get(ip)?.filter((unfinished) => unfinished !== channel);
    if (others?.length) unfinishedChannels.set(ip, others);
    else unfinishedChannels.delete(ip);
  }

  /** Frees the channels that an earlier connection left open. */
  finishLastUnfinishedFileTransfer(): void {
    const { ip } = this.connector;
    for (const channel of unfinishedChannels.get(ip) ?? []) {
      const data = { code: FileTransferCode.Disconnected, message: 'device disconnected', channel };
      this.connector
        .request({ url: '/filetransfer/finish', method: 'put', data, timeout: LATE_FINISH_TIMEOUT })
        .catch((error) => logger.error('finishLastUnfinishedFileTransfer', channel, error));
    }
    unfinishedChannels.delete(ip);
  }
}
