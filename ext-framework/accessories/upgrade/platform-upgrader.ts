import { isRecord } from '@/common/records';
import { hearWhatWaits } from '@/common/sleep-watch';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isNotTaken, isRefusal } from '../../core/errors/order-failures';
import { assertStillFree } from '../../processing/delivery/assert-still-free';
import { accLog } from '../accessory-log';
import type { Clock } from '../clock';
import { OfflineStrikes } from './offline-strikes';
import { type PlatformAccessories, platformAccessoryOnline } from './presence';
import { type AccessoryBurn, overallAccessoryProgress, platformAccessoryIds } from './routes';

const TAG = 'fw-platform';

const POLL_MS = 3000;
const FIRST_PROGRESS_MS = 15_000;
const STALL_MS = 30_000;
const LIMIT_MS = 600_000;

export interface PlatformProgress {
  devId?: string;
  /** From 0 to 1. */
  progress: number;
}

/** Reads a machine's report about an installation. Undefined for any other report. */
export function parsePlatformProgress(report: unknown): PlatformProgress | undefined {
  if (!isRecord(report)) return undefined;
  const { progress, dev_id } = report;
  const isNumber = typeof progress === 'number' || (typeof progress === 'string' && progress.trim() !== '');
  if (!isNumber || !Number.isFinite(Number(progress))) return undefined;
  return { devId: dev_id === undefined ? undefined : String(dev_id), progress: Number(progress) };
}

/** Updates the accessories of machines that install the firmware by themselves and report their progress. */
export class PlatformAccessoryUpgrader {
  /** Both are only set while an installation is being followed. */
  private progressListener?: (progress: PlatformProgress) => void;
  private pokeWatchdog?: () => void;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly clock: Clock,
  ) {}

  async upload(burn: AccessoryBurn): Promise<boolean> {
    const { ext } = this;
    const { id: contentId, md5, blob } = burn.file;
    const id = platformAccessoryIds[contentId];
    if (!id) throw new Error(`no platform accessory id for content ${contentId}`);
    accLog(ext, TAG, `start => contentId:${contentId}, platformId:0x${id.toString(16)}, md5:${md5}`);
    const { updateFirmwareForV2Platform, startAccessoryFirmwareUpgrade } = ext.apis!;
    if ((await updateFirmwareForV2Platform?.({ data: blob, params: { filename: md5 } })) === false) {
      throw new Error('accessory platform firmware upload failed');
    }
    accLog(ext, TAG, 'file uploaded');
    await hearWhatWaits();
    // A job may have begun since. Without its purifier it would fill the room with smoke.
    assertStillFree(ext);
    const order = { params: { id }, data: { filename: md5 } };
    burn.onOrder?.();
    const answer = await startAccessoryFirmwareUpgrade?.(order).catch((error) => {
      if (isNotTaken(error)) throw error;
      return 'no answer: it may burn all the same';
    });
    if (answer === false) throw new Error('accessory platform firmware upgrade start failed');
    accLog(ext, TAG, 'started', answer);
    const isFinished = await this.waitUpgradeFinish(id, burn);
    accLog(ext, TAG, `finished => ${isFinished}`);
    return isFinished;
  }

  feedProgress(report: unknown): void {
    const progress = parsePlatformProgress(report);
    if (progress) this.progressListener?.(progress);
  }

  /** Any message of an accessory is a reason to look at once whether it is still there. */
  feedAccessoryMessageReport(): void {
    this.pokeWatchdog?.();
  }

  async waitUpgradeFinish(id: number, { file, offset, total, onProgress }: AccessoryBurn): Promise<boolean> {
    const { ext, clock } = this;
    const time = clock.measureAwake(LIMIT_MS);
    /** From this time on the next report is waited for. */
    let dueSince = 0;
    let last: number | undefined;
    let ending: { result: boolean; reason: string } | undefined;
    let wake = () => {};
    const strikes = new OfflineStrikes((text) => accLog(ext, TAG, text));

    const end = (result: boolean, reason: string) => {
      ending ??= { result, reason };
      wake();
    };
    const report = (share: number) => {
      const overall = overallAccessoryProgress(share, file.fileSize || 0, offset, total);
      if (overall !== undefined) onProgress(overall);
    };

    async function poll(): Promise<void> {
      const { elapsed } = time;
      if (!ext.connected) return end(false, 'host-disconnected');
      const silence = elapsed - dueSince;
      if (last === undefined && silence > FIRST_PROGRESS_MS) return end(false, 'no-first-progress');
      if (silence > STALL_MS) return end(false, 'progress-stall');
      if (elapsed > LIMIT_MS) return end(false, 'wallclock-timeout');
      try {
        const list = await ext.apis!.getAccessoriesListViaPlatform?.<PlatformAccessories>({});
        if (strikes.isGone(platformAccessoryOnline(list, id))) end(false, 'accessory-offline');
      } catch (error) {
        accLog(ext, TAG, 'poll query failed', error);
        // A gap in the network also holds back the reports.
        if (!isRefusal(error)) dueSince = time.elapsed;
      }
    }

    report(0);
    this.progressListener = ({ progress, devId = '-' }) => {
      dueSince = time.elapsed;
      // A repeated report says nothing: the machine also repeats the last one of an accessory that is gone.
      if (progress !== last) strikes.forgive();
      last = progress;
      accLog(ext, TAG, `progress => progress:${progress}, devId:${devId}`);
      report(progress);
      if (progress >= 1) end(true, 'progress-complete');
    };
    // An accessory that restarts causes several messages at once. Between two looks it needs time to come back.
    this.pokeWatchdog = () => {
      if (!strikes.isMissed) wake();
    };
    while (!ending) {
      const woken = new Promise<void>((resolve) => {
        wake = resolve;
      });
      await Promise.race([clock.sleep(POLL_MS), woken]);
      if (!ending) await poll();
    }
    this.progressListener = undefined;
    this.pokeWatchdog = undefined;
    const { result, reason } = ending;
    const seconds = time.elapsed / 1000;
    time.end();
    accLog(ext, TAG, `wait finished => result:${result}, reason:${reason}, timeuse:${seconds}s`);
    return result;
  }
}
