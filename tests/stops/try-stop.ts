import { failureText } from '@/common/failure-text';
import { sleep } from '@/common/timing';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { Passage } from '@/sim/machines/join-extension';
import type { Line, Work } from './line';

/** What becomes of the request at which the user stops the work. */
export const fates = ['answered late', 'carried out late', 'answer lost'] as const;
export type Fate = (typeof fates)[number];

/** On the machine's clock. No request is held longer: its stop may wait for it. */
const HELD_MS = 3000;
/** Whoever has not ended by then never will. */
const PATIENCE_MS = 120_000;
/** Nothing was sent for so long: nothing follows. */
const QUIET_MS = 4000;

export interface Try {
  stop: string;
  /** The user stops at this request of the work, the first being 1. */
  at: number;
  fate: Fate;
}

export interface Outcome {
  /** The request at which the user has stopped it. Nothing when the work has fewer. */
  request?: string;
  faults: string[];
}

const within = <T>(answer: Promise<T>, ms: number) => Promise.race([answer, sleep(ms)]);

/** Has the user stop a work at one of its requests, and tells what the machine does behind the stop. */
export async function tryStop<E extends DeviceExtBase>(
  line: Line<E>,
  work: Work<E>,
  { stop, at, fate }: Try,
): Promise<Outcome> {
  const behind: string[] = [];
  let count = Number.NaN;
  let request: string | undefined;
  let stopped: Promise<string> | undefined;
  let isStopped = false;
  let lastSent = 0;

  const pass: Passage = async (entry, options, send) => {
    lastSent = Date.now();
    const does = typeof entry.does === 'function' ? entry.does(options) : entry.does;
    if (isStopped && does && !work.afterwards?.includes(entry.name)) behind.push(entry.name);
    if (++count !== at) return send();
    request = entry.name;
    stopped = Promise.resolve()
      .then(() => work.stops[stop]!(bench.ext))
      .then(() => 'done', failureText);
    void stopped.then((told) => {
      isStopped = told === 'done';
    });
    if (fate === 'carried out late') {
      await within(stopped, HELD_MS);
      return send();
    }
    const answer = await send();
    await within(stopped, HELD_MS);
    if (fate === 'answer lost') throw new Error('timeout');
    return answer;
  };

  const bench = await line.connect(pass);
  await work.prepare?.(bench.ext);
  count = 0;
  const ended = work.begin(bench.ext).then(() => 'done', failureText);
  try {
    const end = await within(ended, PATIENCE_MS);
    // What fails by itself, maybe by what the stop before has left, has fewer requests than it should.
    if (!stopped) return { faults: end && end !== 'done' ? [`the work fails: ${end}`] : [] };
    const told = await within(stopped, PATIENCE_MS);
    while (Date.now() - lastSent < QUIET_MS) await sleep(QUIET_MS / 4);
    const activity = line.activityOf(bench.machine, stop);
    const faults = [
      ...(told === undefined ? ['the stop has no end'] : []),
      // Whether the machine has begun what it did not answer may stay open, and is told so.
      ...(told && told !== 'done' && fate !== 'answer lost' ? [`the stop fails: ${told}`] : []),
      ...(end === undefined ? ['the work has no end'] : []),
      ...behind.map((name) => `${name} is sent behind the stop`),
      ...(activity && told === 'done' ? [`${activity}, though the stop was told as done`] : []),
      ...(bench.ext.runs.isUnderWay() ? ['the app still counts it as under way'] : []),
    ];
    return { request, faults };
  } finally {
    await bench.close();
  }
}
