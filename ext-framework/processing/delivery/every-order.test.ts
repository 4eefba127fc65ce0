import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createMachine, refusal, settled } from './fake-machine';
import { isSeenToEnd } from './seen-end';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** From the machine's answer to an order until it begins. */
const BEGIN_MS = 1500;
/** The time between two taps. */
const TAP_MS = 300;
/** Until the machine is seen to have stopped. */
const SEEN_MS = 200;
const MOST_STEPS = 4;
const FRAME = 'frame';

/** A machine that confirms orders at once, and begins them later one after the other. */
function createSlowMachine(framesAsJob: boolean) {
  let work = '';
  let jobs = 0;
  const isBusy = () => work !== '' && work !== FRAME;
  const end = async () => {
    if (work) report(isBusy() ? 'CANCEL_PROCESS' : 'IDLE');
    work = '';
  };
  const machine = createMachine({
    stop: end,
    // The user may cancel meanwhile.
    isStopped: () => sleep(SEEN_MS).then(() => isSeenToEnd(machine.ext)),
    framesAsJob,
  });
  const { ext, delivery, report } = machine;
  ext.deviceInfo = { connected: true };
  const begin = async (taskId = '') => {
    if (isBusy()) throw refusal;
    setTimeout(() => {
      if (isBusy()) return;
      void end();
      work = taskId || FRAME;
      report(taskId || framesAsJob ? 'START_PROCESS' : 'FRAME_WORKING', taskId);
    }, BEGIN_MS);
  };
  const steps = {
    // A frame that already runs is changed in another way.
    frame: async () => work === FRAME || delivery.orderFrame(delivery.beginFrame(), begin),
    send() {
      const taskId = `T${++jobs}`;
      return delivery.orderJob(delivery.beginJob(), taskId, () => begin(taskId));
    },
    'end frame': () => delivery.stopFrame(),
    wait: async () => undefined,
  };
  return { ...machine, steps, workOf: () => work };
}
type Step = keyof ReturnType<typeof createSlowMachine>['steps'];

test.each([
  ['a state of its own', false],
  ['the state of a job', true],
])('nothing works behind a cancel, whatever was ordered before: a frame has %s', async (_, framesAsJob) => {
  const names = Object.keys(createSlowMachine(framesAsJob).steps) as Step[];
  const faults: string[] = [];
  let orders: Step[][] = [[]];
  for (let length = 1; length <= MOST_STEPS; length++) {
    orders = orders.flatMap((order) => names.map((name) => [...order, name]));
    for (const order of orders) {
      const { delivery, steps, pass, workOf } = createSlowMachine(framesAsJob);
      for (const name of order) {
        await pass(name === 'wait' ? BEGIN_MS : TAP_MS);
        void settled(steps[name]());
      }
      await pass(SEEN_MS / 2);
      const cancelled = settled(delivery.cancel());
      await pass(10_000);
      if ((await cancelled) !== 'done' || workOf()) faults.push(`${order.join(', ')}: ${workOf()}`);
      vi.clearAllTimers();
    }
  }
  expect(faults).toEqual([]);
});
