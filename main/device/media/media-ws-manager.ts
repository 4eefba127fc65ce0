import { toBase64 } from '@/common/byte-text';
import { toHex } from '@/common/bytes';
import { createRestartableTimeout } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import type { Bytes } from '../wire/frame';
import { PING_INTERVAL, PONG, StreamSocket } from '../wire/stream-socket';
import type { SocketFactory } from '../wire/web-socket';
import { NalUnit, nalUnitTypes } from './nal-units';
import type { VideoFrame } from './video-frame-event';

const logger = createLogger('[视频流]');

/** With this many frames waiting for the native side, the stream starts to drop frames. */
const MAX_INFLIGHT = 12;
/** A key frame ends the dropping if no more than this many frames are waiting. */
const RESUME_INFLIGHT = 4;
const LOG_EVERY_FRAMES = 30;
/** After a gap of the network the socket may seem open for minutes, and its last frame would pass for the live picture. */
const MAX_SILENCE_MS = 10_000;
const BACKPRESSURE_LOG_MS = 5000;

/** Loaded only for a stream, as the declaration needs the validation library. */
async function publishVideoFrame(frame: VideoFrame): Promise<void> {
  const declared = await import('./video-frame-event');
  await declared.publishVideoFrame(frame);
}

export interface MediaOptions {
  createSocket?: SocketFactory;
  /** May return a promise that settles when the native side has taken the frame. */
  publish?: (frame: VideoFrame) => unknown;
}

/** The camera stream of one machine: passes every frame on to the native side, which decodes it. */
export class MediaWSManager extends StreamSocket {
  private readonly publish: (frame: VideoFrame) => unknown;
  private readonly silence = createRestartableTimeout(() => this.lose('silence'), MAX_SILENCE_MS);
  private framesReceived = 0;
  private bytesReceived = 0;
  private inflightPushes = 0;
  private droppingTillIdr = false;
  private droppedForBackpressure = 0;
  private lastBackpressureLogAt = 0;
  private firstPushLogged = false;

  constructor(
    connector: { readonly ip: string },
    url: string,
    public camera = '',
    { createSocket, publish = publishVideoFrame }: MediaOptions = {},
  ) {
    super(url, { logger, prefix: `[MediaWSManager(${connector.ip})]:`, createSocket });
    this.publish = publish;
  }

  disconnect(): void {
    this.release(new Error(`${this.prefix} websocket disconnected`));
    this.logger.log(`${this.prefix} disconnect（累计 ${this.totals}）`);
  }

  protected override onOpen(): void {
    this.logger.log(`${this.prefix} ✅ 媒体流 WS 已连接`, this.url);
    this.framesReceived = 0;
    this.bytesReceived = 0;
    this.droppingTillIdr = false;
    this.droppedForBackpressure = 0;
    this.pingTimer.start();
    this.logger.log(
      `${this.prefix} 保活已启动（盲发 ${PING_INTERVAL}ms/次，不要求 pong；防固件 60s 空闲断连）`,
    );
  }

  protected override release(error: Error): void {
    this.silence.stop();
    super.release(error);
  }

  protected override onLost(end: string): void {
    this.logger.error(`${this.prefix} ❌ ${end}（已收 ${this.totals}）`);
  }

  protected override onPayload(payload: Bytes): void {
    if (payload.length === 1 && payload[0] === PONG) return;
    this.silence.start(true);
    this.framesReceived++;
    this.bytesReceived += payload.length;
    this.logReceived(payload);
    if (!this.isDropped(nalUnitTypes(payload))) this.push(payload);
  }

  private get totals(): string {
    return `${this.framesReceived} 帧 / ${this.bytesReceived} bytes`;
  }

  private logReceived(payload: Uint8Array): void {
    if (this.framesReceived === 1) {
      const start = payload.subarray(0, 16);
      const hex = Array.from(start, (byte) => toHex(Uint8Array.of(byte))).join(' ');
      this.logger.log(
        `${this.prefix} ✅ 收到首个媒体数据帧: ${payload.length} bytes，前16字节=[${hex}]（00 00 00 01 / 00 00 01 = H.264 起始码）`,
      );
    } else if (this.framesReceived % LOG_EVERY_FRAMES === 0) {
      const dropped = this.droppedForBackpressure ? `（背压丢弃 ${this.droppedForBackpressure}）` : '';
      this.logger.log(`${this.prefix} 媒体流累计: ${this.totals}${dropped}`);
    }
  }

  /**
   * If the native side is slow, all frames up to the next key frame are dropped, but never the parameters that it needs to
   * decode.
   */
  private isDropped(types: number[]): boolean {
    if (this.inflightPushes >= MAX_INFLIGHT) this.droppingTillIdr = true;
    // A key frame may come together with its parameters, so it is checked first.
    if (types.includes(NalUnit.IDR) && this.inflightPushes <= RESUME_INFLIGHT) this.droppingTillIdr = false;
    if (!this.droppingTillIdr || types.includes(NalUnit.SPS) || types.includes(NalUnit.PPS)) return false;
    this.droppedForBackpressure++;
    if (Date.now() - this.lastBackpressureLogAt >= BACKPRESSURE_LOG_MS) {
      this.lastBackpressureLogAt = Date.now();
      this.logger.warn(
        `${this.prefix} ⚠️ 帧通道背压：在途 ${this.inflightPushes}，丢帧等 IDR（累计丢弃 ${this.droppedForBackpressure}；防积压出秒级延迟，生产内嵌桥不受影响）`,
      );
    }
    return true;
  }

  private push(payload: Uint8Array): void {
    try {
      const taken = this.publish({
        camera: this.camera,
        seq: this.framesReceived,
        byteLength: payload.length,
        dataB64: toBase64(payload),
      });
      if (taken instanceof Promise) this.countInflight(taken);
    } catch (error) {
      this.logLostFrame(error as Error);
      return;
    }
    if (this.firstPushLogged) return;
    this.firstPushLogged = true;
    const camera = this.camera || '未指定';
    this.logger.log(`${this.prefix} ✅ 首帧已 base64 推送 native（cm420VideoFrame，camera=${camera}）`);
  }

  private countInflight(taken: Promise<unknown>): void {
    this.inflightPushes++;
    taken
      .catch((error) => this.logLostFrame(error))
      .finally(() => {
        this.inflightPushes--;
      });
  }

  private logLostFrame({ message }: Error): void {
    this.logger.error(`${this.prefix} 帧推送 native 失败（跳过该帧）`, message);
  }
}
