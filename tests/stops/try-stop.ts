import { failureText } from '@/common/failure-text';
import { sleep } from '@/common/timing';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { type Passage, restBetweenSteps } from '@/sim/machines/join-extension';
import type { Machine } from '@/sim/machines/machine';
import type { Bench, Line, Work } from './line';

/**
 * What happens to the request at which the user stops the work.
 * At "the machine is at it" he stops a moment after its answer, and at "the phone is at it" while the phone's kits or files
 * are working, which can't be stopped. At "stopped late" the machine confirms the stop at once, and obeys it seconds later.
 * At "the machine rests" it is between two steps, and knows of nothing to stop. At "stop lost" it has long been working, and
 * never gets the first stop.
 */
export const fates = [
  'answered late',
  'carried out late',
  'answer lost',
  'the machine is at it',
  'the phone is at it',
  'begun late',
  'stopped late',
  'the machine rests',
  'stop lost',
] as const;
export type Fate = (typeof fates)[number];
/** In these cases the app may not know whether the machine has stopped, and tells the user so. */
const MAY_FAIL: readonly Fate[] = ['answer lost', 'stopped late', 'the machine rests', 'stop lost'];

/** How long a request is held back, on the machine's clock. Not longer, as its stop may wait for it. */
const HELD_MS = 3000;
/** A slow machine answers an order or a stop at once, and carries it out so much later. */
const LATE_MS = 4500;
/** From the answer to the order until the user stops the machine. */
const MOMENT_MS = 1000;
/** After this time an order counts as begun: it is no longer stopped for being late. */
const LONG_MS = 20_000;
/** After this time a request without an answer fails. */
const ANSWER_MS = 5000;
/** How long a kit goes on working after the stop. */
const KIT_MS = 2000;
/** A work or a stop that has not ended by then never will. */
const PATIENCE_MS = 600_000;
/** After this time without a request, none follows. What a slow machine has begun is over by then. */
const QUIET_MS = 4000;
const SOON_MS = 1500;

/** This request makes the machine act, though its entry in the table doesn't say so. */
const COOLING = 'startHeadCooling';

/**
 * Recognises requests after the user's stop that end something, by their names and data. Heads cool down by an order to heat
 * less.
 */
const STOPS = /stop(?!First)|cancel|close|startHeating|"value":0\b/i;

type Calls = Record<string, unknown>;
type Take = (name: string, call: () => unknown) => unknown;

/** Passes all calls to the phone's kits and files through `take`, until the result is called. */
function watchPhone({ fileHelper, zqm }: DeviceExtBase, take: Take): () => void {
  const { QoApi } = globalThis as { QoApi?: { kwsProcessingService?: unknown } };
  const leave = [fileHelper, zqm, QoApi?.kwsProcessingService].map((kit) => {
    const calls = (kit ?? {}) as Calls;
    const own = { ...calls };
    for (const [name, call] of Object.entries(own)) {
      if (typeof call !== 'function') continue;
      calls[name] = (...params: unknown[]) => take(name, () => call.apply(calls, params));
    }
    return () => Object.assign(calls, own);
  });
  return () => {
    for (const giveBack of leave) giveBack();
  };
}

export interface Try {
  stop: string;
  /** The user stops at this request of the work, or at this call to the phone, the first being 1. */
  at: number;
  fate: Fate;
}

export interface Outcome {
  /** The request or call at which the user has stopped the work. Undefined when the work has fewer. */
  request?: string;
  faults: string[];
}

/**
 * The options of `npm run stops`: the machine's times in ms, and whether the user begins the work again right after his
 * stop.
 */
const { STOP_ANSWERS, STOP_JOBS, STOP_ANEW } = process.env;
/** No stop is repeated for longer than this. */
const REPEATED_MS = 20_000;
/** The machine may still have the old work then, and refuse the next one for a while. */
const MAY_BE_BUSY: readonly Fate[] = [...MAY_FAIL, 'begun late'];
/** How often the user tries to begin the next work. */
const TAPS = 4;

function setPace(machine: Machine): void {
  if (STOP_JOBS) Object.assign(machine.times, { job: Number(STOP_JOBS), frame: Number(STOP_JOBS) });
  if (STOP_ANSWERS) machine.setSwitches({ answerDelay: Number(STOP_ANSWERS) });
}

/** Between two rounds of a frame the machine may rest. */
async function seeActivity<E extends DeviceExtBase>(
  line: Line<E>,
  machine: Machine,
): Promise<string | undefined> {
  const start = Date.now();
  let activity = line.activityOf(machine, '');
  while (!activity && Date.now() - start < QUIET_MS) {
    await sleep(100);
    activity = line.activityOf(machine, '');
  }
  return activity;
}

/** Begins the work again after the stop, and answers what is wrong: nothing that belongs to the stop may end it. */
async function tryAnew<E extends DeviceExtBase>(
  line: Line<E>,
  work: Work<E>,
  { ext, machine }: Bench<E>,
  { fate, stopsSent }: { fate: Fate; stopsSent: string[] },
): Promise<string[]> {
  const begin = async () => {
    await work.prepare?.(ext, machine);
    await work.begin(ext);
  };
  const tap = () =>
    within(
      begin().then(() => 'done', failureText),
      PATIENCE_MS,
    );
  let told = await tap();
  for (let taps = 1; MAY_BE_BUSY.includes(fate) && told && told !== 'done' && taps < TAPS; taps++) {
    await sleep(SOON_MS);
    told = await tap();
  }
  if (told !== 'done') return [`anew it ${told ? `fails: ${told}` : 'has no end'}`];
  stopsSent.length = 0;
  // Before that, a frame may still be waiting.
  await sleep(SOON_MS);
  const before = await seeActivity(line, machine);
  await sleep(REPEATED_MS);
  const after = await seeActivity(line, machine);
  // Without a stop that was sent, the work has ended by itself.
  const isEnded = (before !== after || !after) && stopsSent.length > 0;
  return isEnded ? [`anew: first ${before}, then ${after}, by ${stopsSent.join(', ')}`] : [];
}

const within = <T>(answer: Promise<T>, ms: number) => Promise.race([answer, sleep(ms)]);

/** Lets the user stop a work at one of its requests, and answers what the machine still does after the stop. */
export async function tryStop<E extends DeviceExtBase>(
  line: Line<E>,
  work: Work<E>,
  { stop, at, fate }: Try,
): Promise<Outcome> {
  const behind: string[] = [];
  const stopsSent: string[] = [];
  let count = Number.NaN;
  let request: string | undefined;
  let stopped: Promise<string> | undefined;
  let isStopped = false;
  let isLost = false;
  let lastSent = 0;

  const stopAt = (name: string) => {
    request = name;
    stopped = Promise.resolve()
      .then(() => work.stops[stop]!(bench.ext))
      .then(() => 'done', failureText);
    void stopped.then((told) => {
      isStopped = told === 'done';
    });
    return stopped;
  };

  const isPhoneAtIt = fate === 'the phone is at it';
  const isBegunLate = fate === 'begun late';
  const take: Take = (name, call) => {
    if (!isPhoneAtIt || ++count !== at) return call();
    return within(stopAt(name), HELD_MS)
      .then(() => sleep(KIT_MS))
      .then(call);
  };

  const pass: Passage = async (entry, options, send) => {
    lastSent = Math.max(lastSent, Date.now());
    const does = typeof entry.does === 'function' ? entry.does(options) : entry.does;
    if (isStopped && does && !work.afterwards?.includes(entry.name)) behind.push(entry.name);
    const isOrder = does || entry.name === COOLING;
    const isStop = !does && STOPS.test(entry.name + JSON.stringify(options));
    if (isStop) stopsSent.push(entry.name);
    if (fate === 'stopped late' && request && isStop) {
      lastSent = Date.now() + LATE_MS;
      void sleep(LATE_MS).then(() => send().catch(() => undefined));
      return {};
    }
    if (fate === 'stop lost' && isStop && request && !isLost) {
      isLost = true;
      await sleep(ANSWER_MS);
      throw new Error('timeout');
    }
    if (isPhoneAtIt || (isBegunLate && !isOrder) || ++count !== at) return send();
    if (isBegunLate) {
      lastSent += LATE_MS;
      void sleep(LATE_MS).then(() => send().catch(() => undefined));
      stopped = sleep(MOMENT_MS).then(() => stopAt(entry.name));
      return {};
    }
    if (['the machine is at it', 'stopped late', 'the machine rests', 'stop lost'].includes(fate)) {
      const answer = await send();
      // The work may be over by then.
      stopped = sleep(fate === 'stop lost' ? LONG_MS : MOMENT_MS).then(() => {
        if (fate === 'the machine rests') void restBetweenSteps(bench.machine);
        return stopAt(entry.name);
      });
      return answer;
    }
    const told = stopAt(entry.name);
    if (fate === 'carried out late') {
      await within(told, HELD_MS);
      return send();
    }
    const answer = await send();
    await within(told, HELD_MS);
    if (fate === 'answer lost') throw new Error('timeout');
    return answer;
  };

  const bench = await line.connect(pass);
  const leavePhone = watchPhone(bench.ext, take);
  await work.prepare?.(bench.ext, bench.machine);
  setPace(bench.machine);
  count = 0;
  const ended = work.begin(bench.ext).then(() => 'done', failureText);
  try {
    const end = await within(ended, PATIENCE_MS);
    // A work that fails by itself, perhaps because of the stop before, has fewer requests than it should.
    if (!stopped) return { faults: end && end !== 'done' ? [`the work fails: ${end}`] : [] };
    const told = await within(stopped, PATIENCE_MS);
    if (STOP_ANEW) return { request, faults: await tryAnew(line, work, bench, { fate, stopsSent }) };
    const quietMs = isBegunLate ? SOON_MS : isLost ? REPEATED_MS : QUIET_MS;
    while (Date.now() - lastSent < quietMs) await sleep(quietMs / 4);
    const isTidying = isBegunLate && request && work.tidying?.includes(request);
    const activity = isTidying ? undefined : line.activityOf(bench.machine, stop);
    // There is nothing to pause yet. A job that begins later has to be paused anyway.
    const isTooEarly = isBegunLate && stop === 'pause';
    const faults = [
      ...(told === undefined ? ['the stop has no end'] : []),
      // The app may not know whether the machine has begun what it did not answer, or has stopped in time, and then says so.
      ...(told && told !== 'done' && !isTooEarly && !MAY_FAIL.includes(fate)
        ? [`the stop fails: ${told}`]
        : []),
      ...(end === undefined ? ['the work has no end'] : []),
      ...behind.map((name) => `${name} is sent behind the stop`),
      ...(activity && (told === 'done' || isTooEarly || isLost)
        ? [`${activity}, though the stop was told as ${told}`]
        : []),
      ...(bench.ext.runs.isUnderWay() ? ['the app still counts it as under way'] : []),
    ];
    return { request, faults };
  } finally {
    leavePhone();
    if (STOP_ANSWERS) bench.machine.setSwitches({ answerDelay: 0 });
    await bench.close();
  }
}
