/*
 * Writes log lines from a sample and the running totals of its hysteresis, which must have taken
 * in the sample already.
 */
import type { Logger } from '@/common/log';
import type { DeviceItem } from './device-item';
import type { HysteresisSample, OnlineHysteresis } from './online-hysteresis';

const SUPPRESSED_PER_LINE = 50;

/** Logs every change that shows, and now and then how many missed answers were ignored. */
export function logSample(
  logger: Logger,
  channel: '云端' | '局域网',
  { deviceName, sn, id }: DeviceItem,
  sample: HysteresisSample,
  { stats: { suppressed, flips, deduped } }: OnlineHysteresis,
): void {
  // A zero count of duplicates spreads to nothing and leaves its field out.
  const totals = { 累计拦截: suppressed, 累计翻转: flips, ...(deduped && { 累计同刻重复: deduped }) };
  // Without the first check, a total resting at 0 or 50 would be logged with every sample.
  if (sample.suppressed && suppressed % SUPPRESSED_PER_LINE === 0) {
    logger.log('[设备列表] 抖动拦截累计', { 通道: channel, ...totals });
  }
  if (sample.flipped) {
    logger.log('[设备列表] 在线态变化', {
      通道: channel,
      设备: deviceName || sn || id,
      结果: sample.value ? '在线' : '离线',
      ...(sample.missCount && { 连续离线次数: sample.missCount }),
      ...totals,
    });
  }
}
