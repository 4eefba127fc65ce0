import { AsyncQueue } from '@/common/queue';
import { createLogger } from '@/main/bridge/logger';
import { type DeviceItem, getOnlineKey, hasLostAddress } from './device-item';
import { logSample } from './hysteresis-log';
import { OnlineHysteresis } from './online-hysteresis';
import { PassLoop } from './pass-loop';

const PINGS_AT_ONCE = 5;

const logger = createLogger('[LanWatch]');

/** Follows which machines answer on the LAN, and writes it into their rows. */
export class LanWatch {
  private readonly hysteresis = new OnlineHysteresis();
  private readonly loop = new PassLoop((signal) => this.pingAll(signal));

  constructor(
    private readonly getDevices: () => readonly DeviceItem[],
    private readonly ping: (address: string) => Promise<boolean>,
  ) {}

  start(): void {
    this.loop.start();
  }

  stop(): void {
    this.loop.stop();
    logger.log('[扫描] 停止检查局域网设备在线状态');
  }

  reset(): void {
    this.hysteresis.reset();
  }

  private async pingAll(signal: AbortSignal): Promise<void> {
    const devices = this.getDevices();
    this.hysteresis.retain(devices.map(getOnlineKey));
    if (!devices.length) return;
    const queue = new AsyncQueue(PINGS_AT_ONCE);
    const kill = () => queue.kill();
    signal.addEventListener('abort', kill);
    // Machines that are online are asked first: in a large account the last one waits for a minute.
    const likelyFirst = [...devices].sort((a, b) => Number(b.isOnline) - Number(a.isOnline));
    const missing: DeviceItem[] = [];
    for (const device of likelyFirst) void queue.pushAsync(() => this.check(device, signal, missing));
    logger.log('[扫描] 等待 ping 队列排空', devices.length);
    await queue.drain();
    // Written together at the end: each change redraws all lists, and most machines of a large account are elsewhere.
    for (const device of missing) device.isLocalOnline ??= false;
    // The signal lives as long as the whole scan.
    signal.removeEventListener('abort', kill);
  }

  private async check(device: DeviceItem, signal: AbortSignal, missing: DeviceItem[]): Promise<void> {
    const answered = await this.ping(device.ip).catch((error) => {
      logger.error('ping 检查设备在线状态异常', error);
      return false;
    });
    if (signal.aborted) return;
    const isAnother = answered && !device.isConnected && hasLostAddress(device, this.getDevices());
    const sample = this.hysteresis.push(getOnlineKey(device), answered && !isAnother);
    logSample(logger, '局域网', device, sample, this.hysteresis);
    // A miss that doesn't count yet must not overwrite the row: a connector may already have noted that the machine is gone.
    if (sample.suppressed || sample.deduped) return;
    if (device.isLocalOnline === undefined && !sample.value) missing.push(device);
    else device.isLocalOnline = sample.value;
  }
}
