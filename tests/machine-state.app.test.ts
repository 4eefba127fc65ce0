/*
 * Takes one simulated machine after the other through a job that is prepared, started and cut off
 * by a loss of power. After each step `told` collects the state from all the sources and reduces
 * it to sets of distinct values, and `becomes` polls until each set holds just the expected one. A
 * source may therefore lag for a moment, but a lasting disagreement fails the test.
 */
import { afterEach, expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

/*
 * The native screens get a machine's state by pushes and by answers to their calls, and show whichever comes last. So all of
 * them have to agree.
 */

type Fields = Record<string, unknown>;

const { errors, machineOf, call, lastPush, connect } = await startNativeScreens({ speed: 10 });

afterEach(() => expect(errors).toEqual([]));

const lasers = [
  'LR320SIM0001',
  'LR320SIM0002',
  'LR310SIM0008',
  'LR390SIM0090',
  'CM420SIM0042',
  'HN690SIM0020',
];

test.each(lasers)('all pushes and answers agree about the state of %s', async (sn) => {
  const machine = machineOf(sn);
  // Keeps the job from ending by itself while the sources are still being compared.
  machine.times.job = 120_000;
  await connect(sn);
  // `deviceData` is keyed by this ID, which is pushed on connecting, so `connect` has to come
  // first.
  const id = lastPush<string>('currentInstanceId')!;
  await call('subscribeProcessingState');

  const ask = (url: string) => call<Fields>(url);
  async function told() {
    const infos = [
      await ask('deviceInfo'),
      (await ask('deviceData'))[id] as Fields,
      lastPush('currentDeviceInfo')!,
      lastPush<Record<string, Fields>>('deviceData')![id]!,
    ];
    const stages = [
      (await ask('currentStatus')).status,
      lastPush('currentDeviceStatus'),
      lastPush('processingState')!.stage,
      ...infos.map(({ currentStatus }) => currentStatus),
    ];
    const row = lastPush<Fields[]>('onlineDeviceList')!.find((device) => device.sn === sn)!;
    const links = [
      (await ask('connected')).connected,
      lastPush('currentDeviceConnected'),
      row.isConnected,
      ...infos.map(({ connected }) => connected),
    ];
    const works = [row.isInProcessing, ...infos.map(({ isInProcessing }) => isInProcessing)];
    // Seven stages are compared. If six say START_PROCESS and one BEFORE_START, the set has two
    // entries and doesn't equal the expected list of one.
    return { stage: [...new Set(stages)], isConnected: [...new Set(links)], isAtWork: [...new Set(works)] };
  }
  const becomes = (stage: string, { isConnected = true, isAtWork = true } = {}) =>
    expect.poll(told).toEqual({ stage: [stage], isConnected: [isConnected], isAtWork: [isAtWork] });

  const taskId = 'of-another-phone';
  machine.program = { motion: '' };
  machine.configs.taskId = taskId;
  // The new task is announced before the job is prepared, as the app has not ordered this job
  // itself.
  machine.notice('DEVICE_CONFIG', 'VALUE_CHANGE', { taskId });
  machine.job.prepare({ kind: 'processing', taskId });
  await becomes('BEFORE_START');
  machine.job.start();
  await becomes('START_PROCESS');
  // The job was running when the power went, yet no source may go on calling the machine connected
  // or at work.
  machine.setSwitches({ power: false });
  await becomes('DISCONNECT', { isConnected: false, isAtWork: false });
});
