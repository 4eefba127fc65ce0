/*
 * Estimates from its program file how long a job takes. The kit's own model is tried first, and
 * the general estimate follows only for jobs that aren't prints. Both log their failures and
 * answer undefined or 0 instead of throwing.
 */
import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { EstimatedTimeId } from '@/ext-framework/contract/algorithm';
import type { Cm420Ext } from '../device/cm420-ext';
import { headOf, isInkjetHead } from '../heads';
import { JobFile } from './job-files';

interface GavroKit {
  calcProcessTimeCM420Sync?(path: string): Promise<unknown>;
}

/**
 * Drops 0, negative numbers, NaN, Infinity and numbers sent as text, such as "90".
 */
const positive = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : undefined;

/** Estimated by the algorithm kit's model of this machine; undefined if it has none. */
export async function tryDedicatedEstimate(ext: Cm420Ext, path: string): Promise<number | undefined> {
  try {
    const kit = ext.zqm as unknown as GavroKit;
    // A kit without this method gives undefined here, which the next check treats as no estimate.
    const answer = await kit.calcProcessTimeCM420Sync?.(path);
    if (!isRecord(answer) || answer.code !== 0) return undefined;
    const { processTimeSec, time } = isRecord(answer.data) ? answer.data : {};
    // `time` counts only if `processTimeSec` is null or missing: 0 beside a `time` of 90 still
    // gives undefined.
    return positive(processTimeSec ?? time);
  } catch (error) {
    ext.logWarn('tryDedicatedEstimate', failureText(error));
    return undefined;
  }
}

export async function fallbackGenericEstimate(ext: Cm420Ext, gcodePath: string): Promise<number> {
  try {
    const id = EstimatedTimeId[ext.id] ?? EstimatedTimeId.Fennow;
    return positive(await ext.calCulateEstimatedTime({ id, useNewMotionVersion: true, gcodePath })) ?? 0;
  } catch (error) {
    ext.logWarn('fallbackGenericEstimate', failureText(error));
    return 0;
  }
}

/** In seconds; 0 when unknown. The general estimate only fits lasers, so a print doesn't use it. */
export async function estimateJob(ext: Cm420Ext, gcodePath?: string): Promise<number> {
  const isPrint = isInkjetHead(headOf(ext).type);
  // An empty path also falls back to the job's own file, which depends on the head.
  const path = await ext.programs.find(gcodePath || `task/${isPrint ? JobFile.printText : JobFile.program}`);
  if (!path) return 0;
  const dedicated = await tryDedicatedEstimate(ext, path);
  return dedicated ?? (isPrint ? 0 : fallbackGenericEstimate(ext, path));
}
