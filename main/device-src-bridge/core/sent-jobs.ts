import { BusinessError } from '@/common/business-error';
import type { Ext } from '@/ext-framework/contract/ext';
import { restStages, waitingStages } from '@/ext-framework/contract/job-stages';
import { findActiveExt } from './device-access';
import { CANCELLED } from './errors';
import { answer, type HandlerResult } from './registry';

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

type End = () => Promise<HandlerResult>;

/** What is known of a call that ends something. */
interface EndCall {
  /** Names the machine or its task, if anything. */
  payload: unknown;
  /** Whose own screens make the call; any model's when absent. */
  models?: readonly string[];
}

/** The machine that is still sent a job by the native screens, while the user has turned to another one. */
function findSentElsewhere({ payload, models }: EndCall): Ext | undefined {
  if (Object.values(payload ?? {}).some(Boolean)) return undefined;
  const active = findActiveExt();
  // Its own page may be sending it a job, too.
  if (active?.orders.isSending('job') || sentJobs.some(({ ext }) => ext === active)) return undefined;
  const isMeant = ({ ext, isOver }: SentJob) => ext && !isOver && (!models || models.includes(ext.id));
  return sentJobs.findLast(isMeant)?.ext;
}

/** The active machine is in one of the stages, as far as the call can mean it. */
function isActiveIn(stages: readonly string[], { models }: EndCall): boolean {
  const { id = '', job } = findActiveExt() ?? {};
  return stages.includes((models && !models.includes(id) ? undefined : job?.state.stage) ?? 'IDLE');
}

const RESTING = [...restStages, 'SLEEP'];

async function endSent(sent: Ext, isActiveMeant: unknown, end: End): Promise<HandlerResult> {
  const [ended] = await Promise.all([isActiveMeant ? end() : answer(), sent.job?.cancelUpload()]);
  return ended;
}

/**
 * Ends the job of the active machine. If that one rests, the user may mean what is still being sent to another, which ends
 * as well.
 */
export async function endJob(end: End, call: EndCall): Promise<HandlerResult> {
  const sent = findSentElsewhere(call);
  if (!sent || !isActiveIn(RESTING, call)) return end();
  // What seems to rest may be about to begin. The press has no jobs.
  return endSent(sent, call.models || findActiveExt()?.job, end);
}

/** Ends the upload to the active machine, else that to another one: what the active one has begun goes on then. */
export async function endUpload(end: End, call: EndCall): Promise<HandlerResult> {
  const sent = findSentElsewhere(call);
  return sent ? endSent(sent, isActiveIn(waitingStages, call), end) : end();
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
export async function endFrame(end: () => Promise<HandlerResult>): Promise<HandlerResult> {
  const active = findActiveExt();
  if (!framed || framed === active || active?.frame?.isRunning) return end();
  await framed.frame?.abandon();
  return answer();
}
