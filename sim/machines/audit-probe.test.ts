/*
 * Connects the extension of each listed model to its simulated machine, lets this phone's task and
 * another phone's job meet there, and prints what a start or a cancelled upload then does. connect
 * builds the extension with fake contexts and returns helpers that put jobs on the machine and
 * wait until the extension has noticed. The results go to standard output and are not asserted, so
 * a test fails only when a wait runs out or a call throws. The machines live for the whole run,
 * while the task store is new for each test.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { IDBFactory } from 'fake-indexeddb';
import { afterAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import type { ProcessingExt } from '@/ext-framework/processing/controller/processing-ext';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { ProcessingTaskStore } from '@/ext-framework/processing/process-manager/task-store';
import { Cm420Ext } from '@/exts/CM420/device/cm420-ext';
import { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import { LR330Ext } from '@/exts/LR330/lr330-ext';
import { Ext as SabloMini } from '@/exts/LR350';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { LR380Ext } from '@/exts/LR380/lr380-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { Lr390Class4Ext } from '@/exts/LR390-CLASS-4/lr390-class-4-ext';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { freeAddress } from '@/tests/harness/free-address';
import { startMachines } from '.';
import { joinExtension } from './join-extension';

const folder = await mkdtemp(join(tmpdir(), 'commands-'));
/**
 * A job or frame lasts a minute, far longer than the waits below, so none ends by itself in the
 * middle of a test.
 */
const machines = await startMachines({
  address: await freeAddress(),
  dataFolder: folder,
  times: { job: 60_000, frame: 60_000, done: 20 },
});
afterAll(async () => {
  // The machines stop before their data folder is removed from under them.
  await machines.stop();
  await rm(folder, { recursive: true });
});
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  // Silences the console. The second test relies on these spies when it gives them an
  // implementation that collects the calls.
  for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  // An empty database for each test. Extensions connected within one test share it, so a second
  // one finds the tasks that the first has saved.
  BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
  return () => vi.unstubAllGlobals();
});

const OWN = 'T1';
const OTHERS = 'T2';
const OTHER_FRAME = 'G90\nG0X70Y50\nG1X90Y50S40F60000\n';
const FRAME = 'G90\nG0X60Y50\nG1X80Y50S40F60000\nG1X80Y60\n';

interface Line {
  name: string;
  sn: string;
  Ext: unknown;
  /** A paused job goes on without the machine's button. */
  goesOn?: boolean;
  /** Nothing else starts a job. */
  startsByButton?: boolean;
}

/**
 * Each serial number must belong to a machine that startMachines provides. Rows with the same Ext
 * differ in the machine they talk to, such as one with old firmware.
 */
const lines: Line[] = [
  { name: 'Sablo', sn: 'LR310SIM0008', Ext: Lr310Ext, goesOn: true },
  { name: 'Sablo Mini', sn: 'LR350SIM0009', Ext: SabloMini, goesOn: true },
  { name: 'Sablo Max', sn: 'LR320SIM0001', Ext: SabloMaxExt },
  { name: 'Sablo Max, old firmware', sn: 'LR320SIM0002', Ext: SabloMaxExt },
  { name: 'LR330', sn: 'LR330SIM0003', Ext: LR330Ext },
  { name: 'LR360', sn: 'LR360SIM0004', Ext: LR360Ext },
  { name: 'LR380', sn: 'LR380SIM0005', Ext: LR380Ext },
  { name: 'LR390', sn: 'LR390SIM0090', Ext: Lr390Ext },
  { name: 'LR390, old firmware', sn: 'LR390SIM0091', Ext: Lr390Ext },
  { name: 'LR390-CLASS-4', sn: 'LR390SIM0094', Ext: Lr390Class4Ext },
  { name: 'Gavro', sn: 'CM420SIM0042', Ext: Cm420Ext, goesOn: true },
  { name: 'Fennow Max', sn: 'HN690SIM0020', Ext: FennowMaxExt, startsByButton: true },
];

async function connect({ sn, Ext }: Line) {
  const machine = machines.machineOf(sn);
  const task = { id: OWN, gcode: 'task/gcode.txt' };
  // Gives the same task for whatever id is asked, so this phone's task manager knows no task but
  // T1.
  const taskManager = { tempTask: task, getTask: () => task, createTask: () => task };
  const utils = {
    storage: () => ({ get: () => undefined, set() {}, remove() {} }),
    gtmDeviceException() {},
    getVYXStorage: () => '',
    taskManager,
  };
  const fileHelper = { exists: async () => false, writeData: async () => undefined };
  const contexts = fakeContexts({ appContext: { utils }, deviceContext: { fileHelper } });
  const Model = Ext as unknown as new (...args: unknown[]) => ProcessingExt & { deviceCmdParsing(): void };
  const ext = new Model(contexts, 'Mobile');
  vi.spyOn(ext, 'setKeepAliveMsg').mockReturnValue();
  const part = await joinExtension(ext, machine);
  // Registers the cleanup with the running test, so connect can only be called inside one.
  // Switches and job are reset because the next test gets the same machine.
  onTestFinished(async () => {
    part();
    machine.setSwitches({ usb: false, orderDelay: 0, answerDelay: 0, refusesQuestions: false });
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });

  /** Gives the machine a job, as whichever phone. */
  async function giveJob(taskId: string): Promise<void> {
    // The old job goes first. The new id is then stored and announced before prepare, and all
    // three places must carry the same id, since it tells whose job is waiting.
    machine.job.stop();
    machine.program = { motion: '' };
    machine.configs.taskId = taskId;
    machine.notice('DEVICE_CONFIG', 'VALUE_CHANGE', { taskId });
    machine.job.prepare({ kind: 'processing', taskId });
    await becomes('BEFORE_START');
  }
  const becomes = (status: string) =>
    vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(status), 3000);

  /** This phone shows its job, which waits on the machine. */
  async function showOwnJob(): Promise<void> {
    const { processManager: manager, instanceId } = ext as {
      processManager?: BaseProcessManager;
      instanceId: string;
    };
    // Registers T1 as an upload under way before the machine gets the job, and ends that state
    // only once the extension reports BEFORE_START. Models without a process manager skip both
    // calls.
    await manager?.startUploadingTask({
      ...{ taskId: OWN, instanceId, snCode: sn },
      ...{ isConnected: true, elapsedTimeMs: 0, estimatedTimeSec: null },
    });
    await giveJob(OWN);
    manager?.endUploadInFlight();
  }
  return { ext, job: ext.job!, frame: ext.frame!, machine, giveJob, showOwnJob, becomes };
}

type Laser = Awaited<ReturnType<typeof connect>>;

/** Calls back ahead of each request to the machine. */
function onRequests({ apis }: ProcessingExt, call: () => void): void {
  for (const [name, run] of Object.entries(apis!)) {
    if (typeof run !== 'function') continue;
    Object.assign(apis!, {
      [name]: (...args: never[]) => {
        call();
        return (run as (...args: never[]) => unknown)(...args);
      },
    });
  }
}

/**
 * Never rejects: a failure becomes its code, else its message, else the error itself. An error
 * with code 409 and a message thus prints as 409.
 */
const outcome = (running: Promise<unknown>) =>
  running.then(
    () => 'done',
    (error) => error?.code ?? error?.message ?? error,
  );

describe.each(lines)('a $name', (line) => {
  test.each(['fetch', 'resume', 'reconnect'])('A %s, then start', async (how) => {
    const { ext, job, machine, giveJob, showOwnJob } = await connect(line);
    await showOwnJob();
    await giveJob(OTHERS);
    const pm = ext.processManager as any;
    // A copy, so that later changes to the state can't alter what is printed as "before".
    const before = { ...job.state };
    const told: string[] = [];
    // Registered after both jobs were given, so it hears only what the chosen step and the start
    // bring about. Without a change, told.at(-1) prints as undefined.
    job.onStateChange((s) => told.push(s.taskId + ' ' + s.isLocalTask));
    if (how === 'fetch') await pm?.fetchDeviceTaskId();
    if (how === 'resume') await pm?.resumeLocalTask(line.sn);
    if (how === 'reconnect') {
      // Only raises the event on the extension; the connection itself stays up. emit doesn't wait
      // for asynchronous handlers, hence the pause.
      ext.emit('connected');
      await sleep(100);
    }
    const first = await outcome(job.start());
    // Asks the machine itself, which shows whether the start took effect there whatever the
    // extension believes.
    const p1 = machine.job.phase;
    // Written past the console, which is silenced here.
    process.stdout.write(
      `A ${line.name} ${how}: before=${before.taskId} told=${told.at(-1)} shown=${job.state.taskId} start=${first} phase=${p1}\n`,
    );
  });
  test('B cancelUpload after a new start of the app', async () => {
    const { ext, job, machine, showOwnJob, becomes } = await connect(line);
    await showOwnJob();
    // Starts the waiting job at the machine, so the second extension meets T1 already running.
    machine.pressButton();
    await becomes('START_PROCESS');
    // a new extension
    const next = await connect(line);
    await sleep(300);
    // The stored tasks are read before resumeLocalTask, so the output shows what it had to work
    // with; the collected console calls are cut to 3000 characters.
    const logs: any[] = []; for (const n of ['debug','log','warn','error'] as const) (console[n] as any).mockImplementation((...a: any[]) => logs.push(a)); const all = await (BaseProcessManager.getTaskStore() as any).getAll(); await next.ext.processManager?.resumeLocalTask(line.sn); process.stdout.write(JSON.stringify(all) + JSON.stringify(logs).slice(0, 3000) + '\n');
    const r = await outcome(next.job.cancelUpload());
    process.stdout.write(
      `B ${line.name}: local=${next.job.state.isLocalTask} task=${next.job.state.taskId} cancelUpload=${r} phase=${machine.job.phase}\n`,
    );
    machine.job.stop();
  });
});
