import type { AwakeTime } from '@/common/sleep-watch';
import { abortOnDisconnect } from '../../core/base/abort-on-disconnect';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isRefusal } from '../../core/errors/order-failures';
import { assertStillFree } from '../../processing/delivery/assert-still-free';
import { accLog, accLogError } from '../accessory-log';
import type { Clock } from '../clock';
import { OfflineStrikes } from './offline-strikes';
import { accessoryPresentInDeviceInfo } from './presence';
import {
  type AccessoryBurn,
  type AccessoryBurnMode,
  type AccessoryBurnStrategy,
  accessoryBurnStrategies,
  burnParameters,
} from './routes';

const WARMUP_MS = 5000;
const POLL_MS = 5000;
/** The limits for an installation, as no job can begin meanwhile: for all of it, and for a time without progress. */
const LIMIT_MS = 600_000;
const STALL_MS = 30_000;

interface DeviceProgress {
  curr_progress?: number;
  total_progress?: number;
}

const ratioOf = ({ curr_progress, total_progress }: DeviceProgress) =>
  Number(curr_progress) / Number(total_progress);

/**
 * Sends the file to the machine and follows the installation by the progress that the machine reports. Throws only when the
 * installation could not begin.
 */
export async function burnAccessoryFirmwareDirect(
  ext: DeviceExtBase,
  burn: AccessoryBurn,
  { mode = 'http8080', clock }: { mode?: AccessoryBurnMode; clock: Clock },
): Promise<boolean> {
  const strategy: AccessoryBurnStrategy = accessoryBurnStrategies[mode];
  const { logTag } = strategy;
  const { id, name, md5, fileSize, blob } = burn.file;
  const filename = strategy.resolveFilename(burn.file);
  accLog(ext, logTag, 'start =>', { id, name, filename, md5, fileSize });
  if (strategy.warmupBeforeUpload) await clock.sleep(WARMUP_MS);
  // The request has no time limit, and the machine takes no job until it ends. So it is aborted when the connection is lost.
  const { signal, dispose } = abortOnDisconnect(ext);
  try {
    const answer = await ext.apis!.uploadAccessoryFirmware!({
      data: blob,
      params: { filename, md5 },
      signal,
    });
    accLog(ext, logTag, 'file uploaded', answer);
    if (answer !== true && (answer as { code?: number } | undefined)?.code !== 0) {
      accLogError(ext, logTag, 'upload failed', answer);
      return false;
    }
  } catch (error) {
    accLogError(ext, logTag, 'upload failed', error);
    throw error;
  } finally {
    dispose();
  }
  if (!strategy.warmupBeforeUpload) await clock.sleep(WARMUP_MS);
  const baseline = await readRatio(ext).catch(() => Number.NaN);
  accLog(ext, logTag, 'progress baseline', baseline);
  // Without a connection the order would get lost, but its progress would be followed all the same.
  if (!ext.connected) return false;
  // A job may have begun since. Without its purifier it would fill the room with smoke.
  assertStillFree(ext);
  burn.onOrder?.();
  void orderBurning(ext, strategy, burnParameters(id, filename));
  const time = clock.measureAwake(LIMIT_MS);
  return followBurning(ext, burn, { strategy, baseline, clock, time }).finally(() => time.end());
}

/** The same for an installation that was ordered before a restart of the app, or on an earlier connection. */
export async function followOrderedBurning(
  ext: DeviceExtBase,
  burn: AccessoryBurn,
  { mode, clock }: { mode: AccessoryBurnMode; clock: Clock },
): Promise<boolean> {
  const time = clock.measureAwake(LIMIT_MS);
  const strategy = accessoryBurnStrategies[mode];
  return followBurning(ext, burn, { strategy, baseline: Number.NaN, clock, time }).finally(() => time.end());
}

async function readRatio(ext: DeviceExtBase): Promise<number> {
  return ratioOf((await ext.apis!.updateFirmWareProgress!<DeviceProgress | undefined>()) || {});
}

/** The machine may answer only when all is over, or not at all. So the answer doesn't count, only the progress. */
async function orderBurning(
  ext: DeviceExtBase,
  { logTag, buildBurnPayload }: AccessoryBurnStrategy,
  params: Record<string, string>,
): Promise<void> {
  try {
    accLog(ext, logTag, 'burn triggered', await ext.apis!.updateAccessoryFirmware!(buildBurnPayload(params)));
  } catch (error) {
    accLog(ext, logTag, 'burn request failed (ignored, progress decides)', error);
  }
}

interface Following {
  strategy: AccessoryBurnStrategy;
  baseline: number;
  clock: Clock;
  /** The time since the order, without that while the phone slept: the machine goes on meanwhile. */
  time: AwakeTime;
}

/**
 * Before the installation begins, the machine may still report the end of an earlier one. So an end only counts after
 * another value was seen.
 */
async function followBurning(
  ext: DeviceExtBase,
  { file, offset, total, onProgress }: AccessoryBurn,
  { strategy, baseline, clock, time }: Following,
): Promise<boolean> {
  const { logTag, progressFromDeviceRatio } = strategy;
  let last = baseline;
  let changedAt = 0;
  let isBurning = false;
  const strikes = new OfflineStrikes((text) => accLog(ext, logTag, text));

  function obstacle(): string | undefined {
    if (!ext.connected) return 'host-disconnected';
    if (strikes.isGone(accessoryPresentInDeviceInfo(ext, file.id))) return 'accessory-offline';
    return time.elapsed - changedAt > STALL_MS ? 'progress-stall' : undefined;
  }

  let reason: string | undefined;
  for (let times = 0; time.elapsed < LIMIT_MS; times++) {
    await clock.sleep(POLL_MS);
    reason = obstacle();
    if (reason) break;
    try {
      const progress = (await ext.apis!.updateFirmWareProgress!<DeviceProgress | undefined>()) || {};
      const ratio = ratioOf(progress);
      if (Number.isFinite(ratio) && ratio !== last) {
        last = ratio;
        changedAt = time.elapsed;
        strikes.forgive();
      }
      if (ratio < 1 && ratio !== baseline && !isBurning) {
        isBurning = true;
        accLog(ext, logTag, 'progress left baseline, burning');
      }
      accLog(ext, logTag, `progress => ${ratio}, times:${times}, burning:${isBurning}`);
      if (Number.isFinite(ratio)) {
        const counted = (Number(progress.curr_progress) + offset) / total;
        onProgress(progressFromDeviceRatio || !Number.isFinite(counted) ? ratio : counted);
      }
      if (ratio >= 1 && isBurning) {
        accLog(ext, logTag, 'finished => true');
        return true;
      }
    } catch (error) {
      accLog(ext, logTag, 'progress read failed, keep polling', error);
      // During a gap in the network the installation goes on, and not every machine reports its progress through the cloud.
      // So the limit counts from here.
      if (!isRefusal(error)) changedAt = time.elapsed;
    }
  }
  accLogError(ext, logTag, `not finished => ${reason ?? 'poll-limit'}`, { baseline, isBurning });
  return false;
}
