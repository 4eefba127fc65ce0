import { BusinessError } from '@/common/business-error';
import type { Ext } from '@/ext-framework/contract/ext';
import { restStages } from '@/ext-framework/contract/job-stages';
import { findActiveExt, findMethod } from './device-access';
import { CANCELLED } from './errors';

interface SentJob {
  readonly ext?: Ext;
  isOver: boolean;
}

/** The jobs that the native screens are sending, and the last one of all. */
let sentJobs: SentJob[] = [];

/**
 * Prepares a job for the active machine. The screens start it by a call of its own, which names no machine: when another
 * one has become the active one, that would begin with an old job.
 */
export async function whilePreparing<T>(prepare: () => Promise<T>): Promise<T> {
  const ext = findActiveExt();
  const result = await prepare();
  if (!ext || ext === findActiveExt()) return result;
  throw new BusinessError(CANCELLED, 'another device has become the active one');
}

/** Sends a job to the active machine. */
export async function whileSending<T>(send: () => Promise<T>): Promise<T> {
  const job: SentJob = { ext: findActiveExt(), isOver: false };
  sentJobs = [...sentJobs.filter(({ isOver }) => !isOver), job];
  try {
    return await send();
  } finally {
    job.isOver = true;
  }
}

/**
 * For the cancel of an upload, which names no machine: the user may have turned to another one since, whose own job must
 * go on, while this one would begin. Nothing when the active machine is meant.
 */
export function findUploadElsewhere(method: string): Ext | undefined {
  const active = findActiveExt();
  // Its own page may be sending it a job, too.
  if (active?.orders.isSending('job') || sentJobs.some(({ ext }) => ext === active)) return undefined;
  return sentJobs.findLast(({ ext, isOver }) => !isOver && findMethod(ext, method))?.ext;
}

/**
 * The same for a cancel that also ends what the machine is at, be it a frame. One that is out of reach may be at work: that
 * it can't be stopped has to be told.
 */
export function findCancelledElsewhere(method: string): Ext | undefined {
  const { stage = 'IDLE' } = findActiveExt()?.job?.state ?? {};
  return stage === 'SLEEP' || restStages.includes(stage) ? findUploadElsewhere(method) : undefined;
}
