/*
 * Lets a test act as the person standing at a simulated machine, with the same few actions for
 * lasers and printers. For a laser they work directly on the machine's job; for a printer they are
 * requests, described by a table for each line of printers and given to the machine's own
 * handlers. The phase and the queue are read from the machine at each use, so nothing here can go
 * stale.
 */
import type { Job, JobPhase } from '@/sim/machines/job';
import type { Machine } from '@/sim/machines/machine';

const OTHERS = 'others';

/** What a person at the machine sees and does, whatever kind of job it has. */
export interface AtMachine {
  readonly phase: JobPhase;
  /** Whether the machine is only framing, which harms nothing. */
  readonly isFraming: boolean;
  start(): void;
  pause(): void;
  finish(): void;
  /** Ends the job. Afterwards the machine is at rest, and nothing waits there. */
  stop(): Promise<void>;
  /** Gives the machine a job of a second phone. */
  giveOthersJob(): void;
  hasOthersJob(): boolean;
}

export function atLaser(machine: Machine): AtMachine {
  const { job } = machine;
  return {
    get phase() {
      return job.phase;
    },
    // A frame is a job in the phase "running" too; only its kind tells it from one that burns.
    get isFraming() {
      return job.phase === 'running' && job.current?.kind === 'frame';
    },
    start: () => job.start(),
    pause: () => job.pause(),
    finish: () => job.finish(),
    stop: async () => job.stop(),
    giveOthersJob() {
      const others: Job = { kind: 'processing', taskId: OTHERS };
      machine.program = { motion: '' };
      machine.configs.taskId = OTHERS;
      // Tells the app of the foreign task before the job is prepared and started.
      machine.notice('DEVICE_CONFIG', 'VALUE_CHANGE', { taskId: OTHERS });
      job.prepare(others);
      job.start();
    },
    hasOthersJob: () => job.current?.taskId === OTHERS,
  };
}

interface Queued {
  id: string;
  clientId: string;
}

/** The requests of one line of printers. */
interface QueueCalls {
  list: string;
  /**
   * With `never` as its parameter, each line of printers can declare the shape of its own answer;
   * the caller has to cast.
   */
  tasksOf(answer: never): Queued[];
  start: readonly [name: string, request?: object];
  pause: readonly [name: string, request?: object];
  cancel(task: Queued): readonly [name: string, request?: object];
  phases: Readonly<Record<string, JobPhase>>;
  othersClient: string;
}

const atPrinter =
  ({ list, tasksOf, start, pause, cancel, phases, othersClient }: QueueCalls) =>
  (machine: Machine): AtMachine => {
    // The request is spread last and replaces whole parts: `{ data: { id } }` keeps the empty
    // params and gets its own data.
    const ask = (name: string, request: object = {}) =>
      machine.ways.calls!.new![name]!(machine, { params: {}, data: {}, ...request } as never);
    const tasks = () => tasksOf(ask(list) as never);
    return {
      get phase() {
        // A phase that the table doesn't name counts as running, so an unknown one can't pass for
        // rest. An idle printer with tasks in its queue is "ready".
        const phase = phases[machine.ways.phase!()] ?? 'running';
        return phase === 'idle' && tasks().length > 0 ? 'ready' : phase;
      },
      isFraming: false,
      start: () => void ask(...start),
      pause: () => void ask(...pause),
      finish() {
        throw new Error('a print can’t be brought to its end');
      },
      async stop() {
        // From the last task to the first, one after the other, so that ending one doesn't let a
        // later one move up.
        for (const task of tasks().reverse()) await ask(...cancel(task));
      },
      giveOthersJob() {
        // Switched off first, so that switching on is a change even if it was on already.
        machine.setSwitches({ otherPhonePrints: false } as object);
        machine.setSwitches({ otherPhonePrints: true } as object);
      },
      hasOthersJob: () => tasks().some(({ clientId }) => clientId === othersClient),
    };
  };

export const atFilmPrinter = atPrinter({
  list: 'GET /task/list',
  // A copy, as `stop` reverses the list in place.
  tasksOf: ({ printTasks }: { printTasks: Queued[] }) => [...printTasks],
  start: ['GET /task/start'],
  pause: ['POST /processing/pause'],
  cancel: ({ id }) => ['POST /processing/stop', { params: { taskId: id } }],
  phases: { idle: 'idle', wait_print: 'ready', paused: 'paused' },
  othersClient: 'another-phone',
});

export const atUvPrinter = atPrinter({
  list: 'GET /project/task/list',
  tasksOf: ({ print_tasks }: { print_tasks: Queued[] }) => [...print_tasks],
  start: ['POST /project/device/control', { params: { action: 'RESUME' } }],
  pause: ['POST /project/device/control', { params: { action: 'PAUSE' } }],
  cancel: ({ id }) => ['POST /project/task/cancel', { data: { id } }],
  // While it starts up, it prints nothing.
  phases: { idle: 'idle', initial: 'idle', workpause: 'paused' },
  othersClient: 'PV220',
});
