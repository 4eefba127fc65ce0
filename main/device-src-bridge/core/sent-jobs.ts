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

/** The jobs that the native screens are sending now, and the last one that was sent. */
let sentJobs: SentJob[] = [];

/** For tests that start the app more than once. */
export function forgetSentJobs(): void {
  sentJobs = [];
}

/**
 * Prepares a job for the active machine. The native screens start it with a second call that names no machine. If another
 * machine has become the active one meanwhile, that one would start an old job, so this call fails.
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

/** A call that ends something. */
interface EndCall {
  /** May name the machine or its task. */
  payload: unknown;
  /** The models whose own screens make the call; without them, any model's. */
  models?: readonly string[];
}

/** Undefined if the call can't mean the active machine. */
function findActiveOf({ models }: EndCall): Ext | undefined {
  const active = findActiveExt();
  return !models || models.includes(active?.id ?? '') ? active : undefined;
}

const isIn = (stages: readonly string[], ext?: Ext) => stages.includes(ext?.job?.state.stage ?? 'IDLE');
const RESTING = [...restStages, 'SLEEP'];

/** Another machine than the active one, to which the native screens are still sending a job. */
function findSentElsewhere(call: EndCall): Ext | undefined {
  const { payload, models } = call;
  if (Object.values(payload ?? {}).some(Boolean)) return undefined;
  const active = findActiveOf(call);
  // The active machine's own page may also be sending it a job.
  if (active?.orders.isSending('job') || sentJobs.some(({ ext }) => ext && ext === active)) return undefined;
  const isMeant = ({ ext, isOver }: SentJob) => ext && !isOver && (!models || models.includes(ext.id));
  return sentJobs.findLast(isMeant)?.ext;
}

async function endBoth(endElsewhere: Promise<unknown> | undefined, end: End | false): Promise<HandlerResult> {
  const [ended] = await Promise.all([end ? end() : answer(), endElsewhere]);
  return ended;
}

/**
 * Ends the job of the active machine. If that machine is idle, the user may mean a job that is still being sent to another
 * one, so that is ended as well.
 */
export async function endJob(end: End, call: EndCall): Promise<HandlerResult> {
  const sent = findSentElsewhere(call);
  if (!sent || !isIn(RESTING, findActiveOf(call))) return end();
  const { frame, orders } = findActiveExt() ?? {};
  // A laser that seems idle may be about to begin, so it is stopped too. A printer would fail if it has nothing to cancel.
  const isActiveMeant = Boolean(call.models || frame || orders?.isOpen);
  return endBoth(sent.job?.cancelUpload(), isActiveMeant && end);
}

/**
 * Ends the upload to the active machine. If another machine is being sent a job, that is ended instead, and what the active
 * one has begun goes on, like the prints in its queue. But a job that waits for its button there is ended too, as the user
 * would think that it was cancelled.
 */
export async function endUpload(end: End, call: EndCall): Promise<HandlerResult> {
  const sent = findSentElsewhere(call);
  if (!sent) return end();
  const active = findActiveOf(call);
  // The user may also mean a job for the active machine that is still being made.
  active?.job?.abandon();
  const isWaiting = isIn(['BEFORE_START'], active) || active?.job?.isWaiting === true;
  return endBoth(sent.job?.cancelUpload(), isWaiting && end);
}

/** The machine on which the native screens have started the last frame. */
let framed: Ext | undefined;

export function whileFraming<T>(frame: () => Promise<T>): Promise<T> {
  framed = findActiveExt();
  return frame();
}

/**
 * When the user turns to another machine, the frame ends. The closing screen may then send another end, which must not end
 * the job of the other machine.
 */
export async function endFrame(end: End, call: EndCall): Promise<HandlerResult> {
  const active = findActiveOf(call);
  if (!framed || framed === findActiveExt() || active?.frame?.isRunning) return end();
  return endBoth(framed.frame?.abandon(), active?.frame !== undefined && isIn(RESTING, active) && end);
}
