import type { Logger } from '@/common/log';
import { startLimit } from '@/common/timing';
import type { SocketFactory } from '../wire/web-socket';
import { MediaWSManager } from './media-ws-manager';

/** The pause before a lost picture is opened again. */
const AGAIN_MS = 1000;

interface PictureSource {
  readonly ip: string;
  readonly isConnected: boolean;
  readonly logger: Logger;
  /** Empty where the channel carries no picture. */
  getMediaStreamUrl(): string;
}

/** The live picture of one connection. Its last image must never stand still and pass for live. */
export class LivePicture {
  private stream: MediaWSManager | undefined;
  private leave = () => {};

  constructor(
    private readonly source: PictureSource,
    private readonly createSocket?: SocketFactory,
  ) {}

  async open(camera = ''): Promise<void> {
    const { source, createSocket } = this;
    const { logger } = source;
    const url = source.getMediaStreamUrl();
    if (!url) {
      logger.warn('[视频流] 当前连接器无 media_stream 通道（可能走 MQTT/云或旧协议），无法拉 LAN 视频流');
      return;
    }
    const stream = this.stream ?? this.follow(new MediaWSManager(source, url, camera, { createSocket }));
    stream.camera = camera;
    try {
      await stream.createConnection();
      logger.log('[视频流] 媒体流通道已开启', url);
    } catch (error) {
      logger.error('[视频流] 媒体流通道开启失败', (error as Error).message);
    }
  }

  /** The stream may be lost alone, and is opened again then. */
  private follow(stream: MediaWSManager): MediaWSManager {
    this.stream = stream;
    let stopLimit = () => {};
    const reopen = () => {
      stopLimit = startLimit(AGAIN_MS, () => {
        // The user may have opened the picture again meanwhile.
        if (!this.source.isConnected || stream.isConnected) return;
        // The machine may know its address no more.
        this.close();
        void this.open(stream.camera);
      });
    };
    stream.on('disconnect', reopen);
    this.leave = () => {
      stream.off('disconnect', reopen);
      stopLimit();
    };
    return stream;
  }

  /** Ends the stream, but keeps it for the next connection. */
  disconnect(): void {
    this.stream?.disconnect();
  }

  close(): void {
    this.release()?.disconnect();
  }

  /** Gives the stream away without closing it. */
  release(): MediaWSManager | undefined {
    const { stream } = this;
    this.stream = undefined;
    this.leave();
    return stream;
  }

  /** Goes on with the stream of the connection before this one, so that the picture outlives a reconnect. */
  adopt(stream: MediaWSManager | undefined): void {
    if (!stream) return;
    // A stream to the machine's former address may seem open for minutes.
    const isLive = stream.isConnected && new URL(stream.url).hostname === this.source.ip;
    if (this.stream || !isLive) {
      stream.disconnect();
      if (!this.stream) void this.open(stream.camera);
      return;
    }
    this.follow(stream);
    this.source.logger.log('[视频流] 已接管上一代连接器的存活媒体流（视频无感穿越重连）');
  }
}
