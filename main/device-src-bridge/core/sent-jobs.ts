import { BusinessError } from '@/common/business-error';
import type { Ext } from '@/ext-framework/contract/ext';
import { restStages } from '@/ext-framework/contract/job-stages';
import { findActiveExt } from './device-access';
import { CANCELLED } from './errors';
import { answer, type HandlerResult } from './registry';

interface SentJob {
  readonly ext?: Ext;
  isOver: boolean;
}

/** The jobs that the native screens are sending, and the last one of all. */
let sentJobs: SentJob[] = [];

/** For tests that open the app more than once. */
export function forgetSentJobs(): void {
  sentJobs = [];
}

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

type End = () => Promise<HandlerResult>;

/** What is known of a call that ends something. */
interface EndCall {
  /** Names the machine or its task, if anything. */
  payload: unknown;
  /** Whose own screens make the call; any model's when absent. */
  models?: readonly string[];
}

/** Nothing when the call can't mean the active machine. */
function findActiveOf({ models }: EndCall): Ext | undefined {
  const active = findActiveExt();
  return !models || models.includes(active?.id ?? '') ? active : undefined;
}

const isIn = (stages: readonly string[], ext?: Ext) => stages.includes(ext?.job?.state.stage ?? 'IDLE');
const RESTING = [...restStages, 'SLEEP'];

/** The machine that is still sent a job by the native screens, while the user has turned to another one. */
function findSentElsewhere(call: EndCall): Ext | undefined {
  const { payload, models } = call;
  if (Object.values(payload ?? {}).some(Boolean)) return undefined;
  const active = findActiveOf(call);
  // Its own page may be sending it a job, too.
  if (active?.orders.isSending('job') || sentJobs.some(({ ext }) => ext && ext === active)) return undefined;
  const isMeant = ({ ext, isOver }: SentJob) => ext && !isOver && (!models || models.includes(ext.id));
  return sentJobs.findLast(isMeant)?.ext;
}

async function endBoth(endElsewhere: Promise<unknown> | undefined, end: End | false): Promise<HandlerResult> {
  const [ended] = await Promise.all([end ? end() : answer(), endElsewhere]);
  return ended;
}

/**
 * Ends the job of the active machine. If that one rests, the user may mean what is still being sent to another, which ends
 * as well.
 */
export async function endJob(end: End, call: EndCall): Promise<HandlerResult> {
  const sent = findSentElsewhere(call);
  if (!sent || !isIn(RESTING, findActiveOf(call))) return end();
  const { frame, orders } = findActiveExt() ?? {};
  // A laser that seems to rest may be about to begin. A printer fails when it has nothing to cancel.
  const isActiveMeant = Boolean(call.models || frame || orders?.isOpen);
  return endBoth(sent.job?.cancelUpload(), isActiveMeant && end);
}

/**
 * Ends the upload to the active machine, else that to another one. What the active one has begun goes on then, and so do
 * the prints in its queue, but no job that waits for its button may pass for cancelled.
 */
export async function endUpload(end: End, call: EndCall): Promise<HandlerResult> {
  const sent = findSentElsewhere(call);
  if (!sent) return end();
  const active = findActiveOf(call);
  // The user may mean what is still being made for that one.
  active?.job?.abandon();
  const isWaiting = isIn(['BEFORE_START'], active) || active?.job?.isWaiting === true;
  return endBoth(sent.job?.cancelUpload(), isWaiting && end);
}

/** The machine that the native screens have framed on last. */
let framed: Ext | undefined;

export function whileFraming<T>(frame: () => Promise<T>): Promise<T> {
  framed = findActiveExt();
  return frame();
}

/**
 * Whoever turns to another machine ends the frame with that. The screen that closes behind him may end it once more, which
 * must not end the job of the other machine.
 */
export async function endFrame(end: End, call: EndCall): Promise<HandlerResult> {
  const active = findActiveOf(call);
  if (!framed || framed === findActiveExt() || active?.frame?.isRunning) return end();
  return endBoth(framed.frame?.abandon(), active?.frame !== undefined && isIn(RESTING, active) && end);
}
