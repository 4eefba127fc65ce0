/*
 * Drives the app's job and frame controls against simulated lasers and judges them by the phase
 * the machine is really in, not just by what a call answers. For each test, connect links a new
 * extension to a machine and returns helpers that put this phone's job or another one's on it. The
 * test then adds one trouble, such as a lost report, an ignored order or a closed page, and
 * compares both sides. The machines and the clock are shared by all tests, so connect also
 * registers the cleanup that puts its machine back in order.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { endStages } from '@/ext-framework/contract/job-stages';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import type { ProcessingExt } from '@/ext-framework/processing/controller/processing-ext';
import type { DeliveringExt } from '@/ext-framework/processing/delivery/delivering-ext';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { Cm420Ext } from '@/exts/CM420/device/cm420-ext';
import type { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { dispatch, initBridgeRpc } from '@/main/device-src-bridge/core/bridge-rpc';
import { setExtGetter, setProcessingService } from '@/main/device-src-bridge/core/device-access';
import { KwsProcessingService } from '@/main/device-src-bridge/services/kws-processing-service';
import { startFastClock } from './fast-clock';
import { leaveLan, linkApp } from './join-extension';
import { type LaserLine, laserLines } from './laser-lines';
import { MachineRefusal } from './request';
import { startTestMachines } from './test-machines';

/**
 * Tests how jobs and frames of the named lasers are started, paused and ended while a second phone is connected. The lasers
 * are spread over several test files, which run side by side.
 */
export async function testCommands(names: readonly string[]): Promise<void> {
  // This is awaited while the tests are still being collected, so the machines are started before
  // any beforeAll speeds up the clock.
  const machines = await startTestMachines();
  beforeAll(() => startFastClock(10));
  // The bridge watches the clock to notice when the phone sleeps, so it has to see the fast one.
  beforeAll(initBridgeRpc);
  beforeEach(() => {
    vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
    vi.stubGlobal('KWS', {});
    for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
    // Each test gets an empty database, as records left by one test would be found by the next.
    // Within a test the store stays the same, so a second connect finds what the first one has
    // kept.
    BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
    return () => vi.unstubAllGlobals();
  });

  /** After this time on the fast clock, everything that was sent has arrived. */
  const SETTLING = 2000;
  // The task ids decide whose job it is: T1 is the one this phone has sent, T2 belongs to another
  // phone.
  const OWN = 'T1';
  /** Where the phone keeps what it has sent. */
  const OWN_FILE = `/app/task/${OWN}/gcode.txt`;
  const OTHERS = 'T2';
  // It differs from FRAME, so the machine's program tells which of two outlines arrived last.
  const OTHER_FRAME = 'G90\nG0X70Y50\nG1X90Y50S40F60000\n';
  const FRAME = 'G90\nG0X60Y50\nG1X80Y50S40F60000\nG1X80Y60\n';

  const lines = laserLines.filter(({ name }) => names.includes(name));

  // Builds an extension on fake contexts and links it to the simulated machine. It may be called
  // while the machine is already working, as when a phone joins later, and twice in a test, as
  // when the app is started again.
  async function connect({ sn, Ext }: LaserLine) {
    const machine = machines.machineOf(sn);
    const task = { id: OWN, gcode: 'task/gcode.txt' };
    // Whatever id is asked for, the phone answers with its one task.
    const taskManager = { tempTask: task, getTask: () => task, createTask: () => task };
    const utils = {
      storage: () => ({ get: () => undefined, set() {}, remove() {} }),
      gtmDeviceException() {},
      getVYXStorage: () => '',
      taskManager,
    };
    const fileHelper = {
      // No other file exists, so nothing that another phone has sent can be found here.
      exists: async (path: string) => path === OWN_FILE,
      writeData: async () => undefined,
    };
    const contexts = fakeContexts({ appContext: { utils }, deviceContext: { fileHelper } });
    const Model = Ext as unknown as new (...args: unknown[]) => ProcessingExt & { deviceCmdParsing(): void };
    const ext = new Model(contexts, 'Mobile');
    vi.spyOn(ext, 'setKeepAliveMsg').mockReturnValue();
    const link = linkApp(ext, machine);
    await link.findLink();
    const part = () => link.close();
    // The machine outlives the test, so each distortion and switch that a test may have left on is
    // taken back before the job is stopped. Waiting for the last connection to close keeps it from
    // reaching into the next test. A test may already have called part itself, so the link may be
    // closed twice.
    onTestFinished(async () => {
      part();
      machine.distort = undefined;
      machine.setSwitches({
        usb: false,
        orderDelay: 0,
        answerDelay: 0,
        refusesQuestions: false,
        silent: false,
      });
      machine.job.stop();
      await vi.waitFor(() => expect(machine.connections).toBe(0));
    });

    /** Calling the result restores the link. */
    function loseLink(): () => Promise<void> {
      link.loseLink();
      return () => link.findLink();
    }

    /** Gives the machine a job with any task id, so that it may be this phone's or another one's. */
    async function giveJob(taskId: string): Promise<void> {
      prepareJob(taskId);
      await becomes('BEFORE_START');
    }
    function prepareJob(taskId: string): void {
      // The order matters: the old job has to go first, and the new task id is set and reported
      // before the job is prepared, so that the app can tell whose job it is when the status
      // changes. Unlike giveJob, this does not wait for the app, so it also works while the link
      // is lost.
      machine.job.stop();
      machine.program = { motion: '' };
      machine.configs.taskId = taskId;
      machine.notice('DEVICE_CONFIG', 'VALUE_CHANGE', { taskId });
      machine.job.prepare({ kind: 'processing', taskId });
    }
    const becomes = (status: string) => vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(status));

    /** This phone shows its job, which waits on the machine. */
    async function showOwnJob(): Promise<void> {
      // Not every laser has a process manager, hence the optional calls below. The delivery is
      // used in both cases.
      const { processManager: manager, instanceId } = ext as {
        processManager?: BaseProcessManager;
        instanceId: string;
      };
      await manager?.startUploadingTask({
        ...{ taskId: OWN, instanceId, snCode: sn },
        ...{ isConnected: true, elapsedTimeMs: 0, estimatedTimeSec: null },
      });
      const { delivery } = ext as unknown as DeliveringExt;
      // In place of a real upload, the callback puts the job on the machine. Because it runs
      // within orderJob, the extension takes the job for one that it has ordered itself.
      await delivery.orderJob(delivery.beginJob(), OWN, () => giveJob(OWN));
      manager?.endUploadInFlight();
    }
    return {
      ext,
      job: ext.job!,
      frame: ext.frame!,
      machine,
      part,
      loseLink,
      prepareJob,
      giveJob,
      showOwnJob,
      becomes,
    };
  }

  type Laser = Awaited<ReturnType<typeof connect>>;

  // Each road is applied after connect, which always begins on the LAN. The first changes nothing,
  // the second takes the LAN away and lets the cloud's answer carry the machine's reply.
  const roads = [
    ['the LAN', () => undefined],
    [
      'the cloud alone',
      (ext: Laser['ext'], machine: Laser['machine']) => leaveLan(ext, machine, { bringsReplies: true }),
    ],
  ] as const;
  // Without the option, the cloud's answer says no more than that the order was delivered.
  const darkRoad = ['a cloud that brings no replies', leaveLan] as const;

  /** Calls back before each request to the machine. */
  function onRequests({ apis }: ProcessingExt, call: () => void): void {
    // The functions are replaced on the apis object itself, so callers that look them up there run
    // the callback first. The tests count requests with it: a counter set to 3 reaches zero just
    // before the third request goes out.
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

  // It never rejects: a failure becomes its code, its message or the error itself. A test can
  // therefore start an order, do something else and read the result later without an unhandled
  // rejection.
  const outcome = (running: Promise<unknown>) =>
    running.then(
      () => 'done',
      (error) => error?.code ?? error?.message ?? error,
    );

  describe.each(lines)('a $name', (line) => {
    test('an empty answer neither makes its lid count as closed nor keeps it from being connected and stopped', async () => {
      // The first run passes each answer on unchanged and collects its name. Then the job is tried
      // once more for each name, with that one answer replaced by null.
      const asked = new Set<string>();
      /** Answers what goes wrong, if anything does. */
      async function tryJob(): Promise<string | undefined> {
        const { job, machine, part, showOwnJob } = await connect(line);
        machine.setSwitches({ lidOpen: true });
        await showOwnJob();
        // The result of the call does not matter here. What counts is whether the machine has left
        // the phase "ready" although its lid is open.
        await outcome(job.start(OWN));
        const isStarted = machine.job.phase !== 'ready';
        machine.setSwitches({ lidOpen: false });
        // With the lid closed the button starts the job, so that the cancel has something to stop.
        machine.pressButton();
        await outcome(job.cancel(OWN));
        const goesOn = machine.job.phase !== 'idle';
        machine.job.stop();
        // The test's cleanup comes only at its end, so each try closes its own link before the
        // next one connects.
        part();
        return isStarted ? 'starts with an open lid' : goesOn ? 'goes on after a cancel' : undefined;
      }
      const machine = machines.machineOf(line.sn);
      machine.distort = (name, answer) => {
        asked.add(name);
        return answer;
      };
      // The job must go well with whole answers first, or a later fault could not be blamed on the
      // empty one.
      expect(await tryJob()).toBeUndefined();
      const faults: string[] = [];
      for (const empty of asked) {
        // Without these two answers the app can't know which machine it is, and whose.
        if (/parity|machine-?info/i.test(empty)) continue;
        machine.distort = (name, answer) => (name === empty ? null : answer);
        // An error thrown while connecting is turned into text and listed too, so one bad answer
        // does not hide those after it.
        const fault = await tryJob().catch(String);
        if (fault) faults.push(`${empty}: ${fault}`);
      }
      expect(faults).toEqual([]);
    });

    test('is not started through the cloud alone, as nobody may be there', async () => {
      const { ext, job, machine, showOwnJob } = await connect(line);
      await showOwnJob();
      leaveLan(ext, machine);
      await outcome(job.start(OWN));
      // Whatever the call answered, the job still waits for somebody at the machine.
      expect(machine.job.phase).toBe('ready');
    });

    test.each(roads)('is stopped again if it confirms a stop and burns on, over %s', async (_, takeRoad) => {
      const { ext, job, machine, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      takeRoad(ext, machine);
      // The order is accepted and has no effect, so the machine confirms a stop and burns on. The
      // app may not report success on the strength of that answer.
      const ignores = vi.spyOn(machine.job, 'stop').mockReturnValue();
      expect(await outcome(job.cancel())).not.toBe('done');
      expect(machine.job.phase).toBe('running');
      ignores.mockRestore();
      // Now just the first stop is ignored. The cancel can succeed only if it checks the machine
      // and sends a second one.
      vi.spyOn(machine.job, 'stop').mockReturnValueOnce();
      expect(await outcome(job.cancel())).toBe('done');
      expect(machine.job.phase).toBe('idle');
    });

    // Each case replaces words in the machine's status. The flag tells whether the app should then
    // take the machine as standing still.
    test.each<[string, Record<string, string>, boolean]>([
      [
        'is neither paused nor stopped while it burns on by a word that nobody knows',
        { working: 'pausing', WorkPlay: 'pausing' },
        false,
      ],
      [
        'is paused and stopped when it stands still in an alarm',
        { Work: 'P_ERROR', WorkPlay: 'Error' },
        true,
      ],
    ])('%s', async (_, words, isHalted) => {
      const { job, machine, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      // Stringifying and parsing gives a changed copy, so the machine's own state keeps its real
      // words. Values without a replacement pass through.
      machine.distort = (name, answer) =>
        /status|runtime/i.test(name)
          ? JSON.parse(JSON.stringify(answer), (_key, value) => words[value] ?? value)
          : answer;
      // Pause and stop are both confirmed without effect, so the status words alone decide the
      // outcome: an unknown word is no proof of a halt, an alarm is.
      const ignored = (['pause', 'stop'] as const).map((order) =>
        vi.spyOn(machine.job, order).mockReturnValue(),
      );
      expect((await outcome(job.pause())) === 'done').toBe(isHalted);
      expect((await outcome(job.cancel())) === 'done').toBe(isHalted);
      for (const order of ignored) order.mockRestore();
    });

    test.each<[string, object]>([
      ['a word that nobody knows', { subMode: 'cooling', state: 'WorkCooling' }],
      ['a word with nothing beside it', { desc: null }],
    ])('shows a phone that connects meanwhile that it works, by %s', async (_, odd) => {
      // The job of the other phone runs before this one connects, so the app learns of it from the
      // distorted status and has seen no start.
      const machine = machines.machineOf(line.sn);
      machine.program = { motion: '' };
      machine.job.prepare({ kind: 'processing', taskId: OTHERS });
      machine.job.start();
      machine.distort = (name, answer) =>
        /status|runtime/i.test(name)
          ? JSON.parse(JSON.stringify(answer), (key, value) =>
              Object.hasOwn(odd, key) ? odd[key as never] : value,
            )
          : answer;
      const { job, ext } = await connect(line);
      await vi.waitFor(() => expect(ext.isInProcessing).toBe(true));
      // Success and failure are both accepted as the answer, but the machine has to be idle
      // afterwards.
      expect(await outcome(job.cancel())).toBeDefined();
      expect(machine.job.phase).toBe('idle');
    });

    test('keeps no cancelled job for its button, though it has confirmed the first stop and ignored it', async () => {
      const { job, machine, showOwnJob } = await connect(line);
      await showOwnJob();
      // A job in the phase "ready" does not burn yet, but the button could still start it. So a
      // waiting job needs the same check and second stop as a running one.
      vi.spyOn(machine.job, 'stop').mockReturnValueOnce();
      expect(await outcome(job.cancel())).toBe('done');
      expect(machine.job.phase).toBe('idle');
    });

    test.each(roads)('is not paused when it confirms a pause and burns on, over %s', async (_, takeRoad) => {
      const { ext, job, machine, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      takeRoad(ext, machine);
      // While the pause is ignored the call has to fail. Once the spy is gone, a new pause must
      // get through, so the failed one may not block it.
      const ignored = vi.spyOn(machine.job, 'pause').mockReturnValue();
      expect(await outcome(job.pause())).not.toBe('done');
      expect(machine.job.phase).toBe('running');
      ignored.mockRestore();
      expect(await outcome(job.pause())).toBe('done');
      expect(machine.job.phase).toBe('paused');
    });

    test.each([
      ['pause', 'running'],
      ['stop', 'idle'],
    ] as const)(
      'is not believed when it answers a %s and falls silent; heard again, it is %s',
      async (deed, phase) => {
        const { job, machine, showOwnJob, becomes } = await connect(line);
        await showOwnJob();
        machine.pressButton();
        await becomes('START_PROCESS');
        // The deed is answered but not done, and from then on the machine says nothing that could
        // confirm it. When it is heard again, the lost stop takes effect without another tap,
        // whereas the lost pause does not.
        vi.spyOn(machine.job, deed).mockImplementationOnce(() => machine.setSwitches({ silent: true }));
        expect(await outcome(deed === 'stop' ? job.cancel() : job.pause())).not.toBe('done');
        expect(job.isMachineSilent.value).toBe(true);
        machine.setSwitches({ silent: false });
        await vi.waitFor(() => {
          expect(job.isMachineSilent.value).toBe(false);
          expect(machine.job.phase).toBe(phase);
        });
      },
    );

    test('is stopped as soon as the phone has signed in again, if its session had ended before the cancel', async () => {
      const { job, machine, loseLink, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      machine.admission.endSessions();
      // The job would soon end by itself.
      const stop = vi.spyOn(machine.job, 'stop').mockClear();
      // Old firmware knows no sessions, and obeys at once.
      await outcome(job.cancel());
      // The link is lost and found again at once, which makes the phone sign in anew. The stop has
      // to arrive after that without a second cancel.
      await loseLink()();
      await vi.waitFor(() => expect(stop).toHaveBeenCalled());
    });

    test.each([...roads, darkRoad])(
      'counts as stopped, though its report of that is lost, over %s',
      async (_, takeRoad) => {
        const { ext, job, machine, showOwnJob, becomes } = await connect(line);
        await showOwnJob();
        machine.pressButton();
        await becomes('START_PROCESS');
        takeRoad(ext, machine);
        // With notice silenced, no report leaves the machine. The cancel has to learn of the end
        // in another way, also where the cloud confirms no more than the delivery.
        const losesReports = vi.spyOn(machine, 'notice').mockReturnValue();
        const end = await outcome(job.cancel());
        losesReports.mockRestore();
        expect(end).toBe('done');
        expect(machine.job.phase).toBe('idle');
        // The page must leave the running status too, although the report that would change it
        // never came.
        await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).not.toBe('START_PROCESS'));
      },
    );

    test('counts as paused and stopped when it reports so, though its answers are lost', async () => {
      const { job, machine, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      const halts = /processing\/(state|pause|stop)|device\/control/;
      // A promise that never settles stands for a lost answer. It concerns just the orders that
      // halt a job, so reports and other answers still arrive.
      machine.distort = (name, answer) => (halts.test(name) ? new Promise(() => undefined) : answer);
      const start = Date.now();
      expect([await outcome(job.pause()), await outcome(job.cancel())]).toEqual(['done', 'done']);
      // The limit covers both orders together, so neither may wait long for an answer when a
      // report has already settled the matter.
      expect(Date.now() - start).toBeLessThan(6000);
    });

    test.each(roads)('has ended when it refuses a cancel for that reason, over %s', async (_, takeRoad) => {
      const { ext, job, machine, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      takeRoad(ext, machine);
      // The job ends by itself in the moment the stop arrives, and the machine refuses with 409.
      // The user wanted the job to end and it has, so the refusal counts as success.
      vi.spyOn(machine.job, 'stop').mockImplementationOnce(() => {
        machine.job.finish();
        throw new MachineRefusal(409, 'nothing to stop');
      });
      expect(await outcome(job.cancel())).toBe('done');
    });

    test('counts as paused when it reports so before it answers, though it answers no question', async () => {
      const { job, machine, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      // With questions refused, the report of the pause is all that can confirm it.
      machine.setSwitches({ refusesQuestions: true });
      expect(await outcome(job.pause())).toBe('done');
    });

    test.each(roads)(
      'counts as paused when somebody else has paused it before the tap, over %s',
      async (_, takeRoad) => {
        const { ext, job, machine, giveJob, becomes } = await connect(line);
        // giveJob is used instead of showOwnJob, so the job and its pause both come from
        // elsewhere, without this phone having ordered them.
        await giveJob(OWN);
        machine.job.start();
        await becomes('START_PROCESS');
        machine.job.pause();
        await becomes('PAUSE_PROCESS');
        takeRoad(ext, machine);
        // The goal is already reached, so the pause succeeds. After the job has ended there is
        // nothing to pause, and the same call has to fail.
        expect(await outcome(job.pause())).toBe('done');
        machine.job.stop();
        await vi.waitFor(() => expect(endStages).toContain(ext.deviceInfo.currentStatus));
        expect(await outcome(job.pause())).not.toBe('done');
      },
    );

    test('starts the job that the phone shows, and no other', async () => {
      const { ext, job, machine, giveJob, showOwnJob } = await connect(line);
      await showOwnJob();
      await giveJob(OTHERS);
      // As after a lost connection: from then on the machine's task is known.
      await ext.processManager?.resumeLocalTask(line.sn);
      for (const _ of ['the first tap', 'the second']) {
        // Where the button starts a job, the call succeeds and leaves the machine waiting for the
        // button. Elsewhere the app would start the job of another phone, so it is refused as
        // busy. The second tap shows that a first refusal does not open the way.
        expect(await outcome(job.start())).toBe(line.startsByButton ? 'done' : 'COMMON_BUSY');
        expect(machine.job.phase).toBe('ready');
      }
      await giveJob(OWN);
      expect(await outcome(job.start())).toBe('done');
      // With the phone's own job both kinds of laser answer "done", but just those without a start
      // button are running afterwards.
      expect(machine.job.phase).toBe(line.startsByButton ? 'ready' : 'running');
    });

    test('is paused, goes on and is cancelled by the page', async () => {
      const { ext, machine, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      expect(await outcome(ext.processing.pauseProcess())).toBe('done');
      expect(machine.job.phase).toBe('paused');
      await becomes('PAUSE_PROCESS');
      expect(await outcome(ext.processing.restartProcess())).toBe('done');
      // Some lasers can't be made to go on from the app. The call still answers "done" there, and
      // the job stays paused until somebody at the machine continues it.
      expect(machine.job.phase).toBe(line.goesOn ? 'running' : 'paused');
      expect(await outcome(ext.processing.cancelProcess())).toBe('done');
      expect(machine.job.phase).toBe('idle');
    });

    test.skipIf(line.startsByButton)(
      'is paused by a tap on "pause" after one on "go on", however late the first one arrives',
      async () => {
        const { job, machine, showOwnJob, becomes } = await connect(line);
        await showOwnJob();
        machine.pressButton();
        await becomes('START_PROCESS');
        machine.job.pause();
        await becomes('PAUSE_PROCESS');
        // With no delay the two orders simply follow each other. With 1300, the pause is tapped
        // after 300, while the order to go on is still on its way, and it must win even so.
        for (const orderDelay of [0, 1300]) {
          machine.setSwitches({ orderDelay });
          const goingOn = outcome(job.start());
          if (orderDelay) await sleep(300);
          await outcome(job.pause());
          await goingOn;
          // A late order could still start the job after both calls have answered, so the phase is
          // read after the settling time.
          await sleep(SETTLING);
          expect(machine.job.phase).toBe('paused');
        }
      },
    );

    // Where a job is started by the button, the app sends no start that a pause could take back,
    // so the empty list makes no tests.
    const startedRoads = line.startsByButton ? [] : roads;
    test.each(startedRoads)(
      'still waits for its start when a pause takes that back, over %s',
      async (_, takeRoad) => {
        const { ext, job, machine, showOwnJob } = await connect(line);
        await showOwnJob();
        takeRoad(ext, machine);
        // Before any start there is nothing to pause, so the call fails.
        expect(await outcome(job.pause())).not.toBe('done');
        const starting = outcome(job.start());
        // Both results matter: the pause succeeds because it has withdrawn the start, and the
        // start itself must not claim success. The job is kept and can be started later.
        expect(await outcome(job.pause())).toBe('done');
        expect(await starting).not.toBe('done');
        await sleep(SETTLING);
        expect(machine.job.phase).toBe('ready');
      },
    );

    test('is also paused and ended by every call of the native screens', async () => {
      const { ext, machine, showOwnJob, becomes } = await connect(line);
      const device = { ext: { value: ext }, extId: { value: ext.id } };
      // The bridge finds the extension and the service through these setters, so they have to be
      // in place before the first dispatch.
      setExtGetter(() => ext as never);
      setProcessingService(new KwsProcessingService({ device } as never));
      // Beside the two common calls, the native screens have a pair that depends on whether the
      // laser has a process manager. Each pair gets a job of its own, as the cancel ends the one
      // before.
      const own = ext.processManager
        ? ['pm/pauseProcessing', 'pm/cancelProcessing']
        : ['fennowm/pauseProcessing', 'fennowm/cancelProcess'];
      for (const [pause, cancel] of [['pauseProcess', 'cancelProcess'], own]) {
        await showOwnJob();
        machine.pressButton();
        await becomes('START_PROCESS');
        expect(JSON.parse(await dispatch(pause!, {}))).toMatchObject({ code: 'SUCCESS' });
        expect(machine.job.phase).toBe('paused');
        await becomes('PAUSE_PROCESS');
        expect(ext.job!.state.stage).toBe('PAUSE_PROCESS');
        expect(JSON.parse(await dispatch(cancel!, {}))).toMatchObject({ code: 'SUCCESS' });
        expect(machine.job.phase).toBe('idle');
        await vi.waitFor(() => expect(endStages).toContain(ext.job!.state.stage));
      }
    });

    // A cancel that fails for want of a link is made up for when the machine is found again, but
    // only if it still has the job that was to be cancelled.
    test.each([
      { by: 'this phone', phase: 'idle' },
      { by: 'another one', phase: 'running' },
    ])('found again after a lost cancel, with a job of $by, it is $phase', async ({ by, phase }) => {
      const { job, machine, loseLink, prepareJob, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      const findAgain = loseLink();
      expect(await outcome(job.cancel())).toBe('COMMON_DISCONNECTED');
      if (by === 'another one') {
        // The link is lost, so the app can't show this job and giveJob would wait in vain for the
        // status.
        prepareJob(OTHERS);
        machine.pressButton();
      }
      await findAgain();
      await sleep(SETTLING);
      expect(machine.job.phase).toBe(phase);
    });

    test('keeps the job of another phone when an upload is cancelled', async () => {
      const { ext, job, machine, giveJob, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      await giveJob(OTHERS);
      machine.pressButton();
      await becomes('START_PROCESS');
      // Cancelling an upload concerns what this phone is sending. The running job belongs to
      // another phone, so both calls succeed and leave it alone.
      expect(await outcome(job.cancelUpload())).toBe('done');
      expect(await outcome(ext.processing.cancelUploadGCode())).toBe('done');
      expect(machine.job.phase).toBe('running');
    });

    test('ends a cancelled job that it begins late, under any name', async () => {
      const { ext, job, machine, prepareJob } = await connect(line);
      const { delivery } = ext as unknown as DeliveringExt;
      const sent = outcome(
        delivery.orderJob(delivery.beginJob(), OWN, async () => {
          // The cancel comes after 300, but the job appears after 1500, so at the cancel there is
          // nothing to stop yet. It then starts at once, under an id that the app can't recognise.
          await sleep(1500);
          prepareJob('a name of its own');
          machine.pressButton();
          // The order stays open for another 3000, so the job begins while the app is still
          // waiting for its own.
          await sleep(3000);
        }),
      );
      // By then the order is on its way.
      await sleep(300);
      expect(await outcome(job.cancel())).toBe('done');
      await sent;
      expect(machine.job.phase).toBe('idle');
    });

    test('ends a job that the app has sent before it was restarted, when the upload is cancelled', async () => {
      const machine = machines.machineOf(line.sn);
      const instanceId = `${line.name}:${line.sn}`;
      const store = BaseProcessManager.getTaskStore();
      // The record is written before any extension exists, as one left by the app's last run, and
      // the machine is already burning that task.
      await store.ensureUploadingTaskRecord({
        ...{ taskId: OWN, instanceId, snCode: line.sn, isConnected: true },
        ...{ elapsedTimeMs: 0, estimatedTimeSec: null, isMinimized: false, minimizedAt: null },
      });
      machine.program = { motion: '' };
      machine.configs.taskId = OWN;
      machine.job.prepare({ kind: 'processing', taskId: OWN });
      machine.pressButton();
      // The records are read before getAll is replaced, as the replacement has to return them.
      const records = await store.getAll();
      // The phone reads its records slowly.
      vi.spyOn(store, 'getAll').mockImplementation(() => sleep(SETTLING).then(() => records));
      const { job } = await connect(line);
      // The cancel comes while the records are still being read. It has to wait for them, or it
      // would not know that the running job is its own.
      expect(await outcome(job.cancelUpload())).toBe('done');
      expect(machine.job.phase).toBe('idle');
    });

    test('is still at its job when it does not answer a question', async () => {
      const { ext, job, machine, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      // A refused question tells nothing about the job. The app has to keep the last known status
      // and task instead of taking the machine for idle.
      machine.setSwitches({ refusesQuestions: true });
      const { processManager } = ext;
      if (processManager)
        expect(await processManager.resumeLocalTask(line.sn)).toMatchObject({ taskId: OWN });
      else expect(await (ext as unknown as FennowMaxExt).getCurrentStatus()).toBe('START_PROCESS');
      expect(job.state).toMatchObject({ stage: 'START_PROCESS', taskId: OWN });
    });

    test("is not shown at this phone's job when it is at another's, also if the end of the first got lost", async () => {
      // The machine begins with the task id of the other phone, so the app has to notice when its
      // own job replaces it.
      machines.machineOf(line.sn).configs.taskId = OTHERS;
      const { job, machine, showOwnJob, giveJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      await sleep(SETTLING);
      expect(job.state).toMatchObject({ taskId: OWN, isLocalTask: true });
      // The first job ends without a report, so the app still believes it to be running. When the
      // next one burns, the changed task id is what tells the two apart.
      const reports = vi.spyOn(machine, 'notice').mockReturnValue();
      machine.job.finish();
      await sleep(SETTLING);
      reports.mockRestore();
      await giveJob(OTHERS);
      machine.pressButton();
      await becomes('START_PROCESS');
      await vi.waitFor(() => expect(job.state.isLocalTask).toBe(false));
    });

    test('shows how long a job has run that began while the link was lost', async () => {
      const { ext, machine, loseLink, showOwnJob } = await connect(line);
      await showOwnJob();
      const findAgain = loseLink();
      // The job starts and runs for 10 seconds unseen. The time shown must therefore come from the
      // machine: counted from the moment the link is back, it would be about 10 seconds short, far
      // beyond the 3 allowed.
      machine.pressButton();
      await sleep(10_000);
      await findAgain();
      const { processManager } = ext;
      const difference = () => processManager!.getProcessingState().elapsedTimeMs - machine.job.elapsed;
      // The Fennow Max has no process manager: its page asks the machine for the time.
      if (processManager) await vi.waitFor(() => expect(Math.abs(difference())).toBeLessThan(3000));
    });

    test('ends its frame when the page is left, even one that could not be stopped, but ends no job', async () => {
      const { ext, frame, machine, giveJob, becomes } = await connect(line);
      // A Gavro has to report that its head has arrived at the frame, so its reports can't be lost.
      const unheard = line.Ext === Cm420Ext ? [] : ['unheard'];
      // Each round frames anew under one trouble: none, a refused end, a frame paused by the
      // button, a report of another mode, or a start whose reports are lost.
      for (const trouble of ['', 'refused', 'held', 'told as another', ...unheard]) {
        const refuses = trouble === 'refused';
        // The variable holds the spy in the round that loses reports and false in the others, so
        // it also tells whether there is something to restore.
        const losesReports = trouble === 'unheard' && vi.spyOn(machine, 'notice').mockReturnValue();
        await frame.start(FRAME);
        await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
        await sleep(SETTLING);
        if (losesReports) losesReports.mockRestore();
        if (trouble === 'held') {
          machine.pressButton();
          await sleep(SETTLING);
        }
        if (trouble === 'told as another') {
          machine.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_AUTOFOCUS' });
          await sleep(SETTLING);
        }
        machine.setSwitches({ refuses });
        // The first attempt to end the frame must fail openly. Leaving the page then has to try
        // again, now that the machine no longer refuses.
        if (refuses) expect(await outcome(frame.end())).not.toBe('done');
        machine.setSwitches({ refuses: false });
        // Its connection is closed at once where there is nothing to wait for.
        const left = trouble === 'told as another' ? ext.endFrameAndRuns() : frame.abandon();
        // A promise shows that the app still sees a frame to end. With undefined the link could be
        // closed while the frame goes on.
        expect(left).toBeDefined();
        await left;
        await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
        await sleep(SETTLING);
      }
      // The page is left once more, now with another phone's job on the machine. That job must
      // survive.
      await giveJob(OTHERS);
      machine.pressButton();
      await becomes('START_PROCESS');
      await frame.abandon();
      expect(machine.job.phase).toBe('running');
    });

    test('ends its frame when the page is left, even after it has reported to be idle for a moment', async () => {
      const { ext, frame, machine } = await connect(line);
      await frame.start(FRAME);
      await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
      await vi.waitFor(() => expect(frame.isRunning).toBe(true));
      await sleep(SETTLING);
      const { currentStatus } = ext.deviceInfo;
      // The machine says it is idle in the middle of the frame and then reports the same work
      // again. The frame must still count as this phone's, or nobody would end it when the page is
      // left.
      machine.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' });
      await sleep(SETTLING);
      // Machines with a form of their own for this report supply it through workInfo, the others
      // send the plain word.
      const info = machine.ways.workInfo?.(machine.job.current!) ?? 'framing';
      machine.notice('STATUS_CONTROLLER', 'WORK_STARTED', info);
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(currentStatus));
      await frame.abandon();
      await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
    });

    test('frames again when it has refused to end a frame because there was none', async () => {
      const { frame, machine, showOwnJob, becomes } = await connect(line);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      machine.job.finish();
      await sleep(SETTLING);
      // The job has already finished, so the machine refuses the stop. As no frame runs, the end
      // counts as done, and the refusal must not keep the next frame from starting.
      vi.spyOn(machine.job, 'stop').mockImplementationOnce(() => {
        throw new MachineRefusal(409, 'nothing to stop');
      });
      expect(await outcome(frame.end())).toBe('done');
      expect(await outcome(frame.start(FRAME))).toBe('done');
      await sleep(SETTLING);
      expect(machine.job.phase).toBe('running');
    });

    test('goes on with a job when a phone leaves whose frame has ended for that job', async () => {
      const { frame, machine, giveJob, becomes } = await connect(line);
      await frame.start(FRAME);
      await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
      await sleep(SETTLING);
      // The other phone's job takes the place of the frame. Ending the frame then succeeds because
      // it is already gone, and must send no stop that would hit the job.
      await giveJob(OTHERS);
      machine.pressButton();
      await becomes('START_PROCESS');
      expect(await outcome(frame.end())).toBe('done');
      expect(machine.job).toMatchObject({ phase: 'running', current: { taskId: OTHERS } });
    });

    // These are the ways to end a frame from the phone. The tests below run each of them against a
    // start that is still under way.
    const endings = [
      ['end of the frame', ({ frame }: Laser) => frame.end()],
      ['cancel', ({ job }: Laser) => job.cancel()],
      ['end of its page', ({ frame }: Laser) => frame.abandon()],
    ] as const;
    test.each(endings)('does not frame after the %s, at whatever step that comes', async (_, end) => {
      const laser = await connect(line);
      const { ext, frame, machine } = laser;
      let left = 0;
      let ended: Promise<string> | undefined;
      // The ending is fired just before the request whose number is in left. Further requests,
      // including those of the ending itself, take the counter below zero and fire nothing.
      onRequests(ext, () => {
        if (--left === 0) ended = outcome(end(laser));
      });
      let step = 0;
      let begun: string;
      // The first round interrupts the start at its first request, the next at its second, and so
      // on. When a start needs fewer requests than the step, nothing fires, ended stays undefined
      // and the loop stops.
      do {
        ended = undefined;
        left = ++step;
        begun = await outcome(frame.start(FRAME));
        const how = await ended;
        if (how)
          expect({ step, how, phase: machine.job.phase }).toEqual({ step, how: 'done', phase: 'idle' });
      } while (ended);
      // A step above 1 proves that at least one start was really interrupted. The last round ran
      // undisturbed, so it must have left a frame on the machine.
      expect(step).toBeGreaterThan(1);
      expect({ begun, kind: machine.job.current?.kind }).toEqual({ begun: 'done', kind: 'frame' });
    });

    test('takes a job in place of a frame that is still being sent, at whatever step', async () => {
      const { ext, frame, machine, showOwnJob } = await connect(line);
      let left = 0;
      let sent: Promise<string> | undefined;
      onRequests(ext, () => {
        if (--left === 0) sent = outcome(showOwnJob());
      });
      // As above, the step moves on by one request each round until the frame is sent before the
      // job can interrupt it.
      for (let step = 1; step === 1 || sent; step++) {
        sent = undefined;
        left = step;
        const framed = await outcome(frame.start(FRAME));
        // Requests made after the start would otherwise go on counting down and could send the job
        // too late, outside the step under test.
        left = 0;
        const how = await sent;
        await sleep(SETTLING);
        // If the job was sent, its own result counts and the machine must hold it. Otherwise the
        // frame must have been started.
        const seen = [how ?? framed, machine.job.current?.kind];
        expect({ step, seen }).toEqual({ step, seen: ['done', how ? 'processing' : 'frame'] });
        machine.job.stop();
        await sleep(SETTLING);
      }
    });

    test('does not frame another outline either', async () => {
      const { ext, frame, machine } = await connect(line);
      let left = 0;
      let ended: Promise<string> | undefined;
      onRequests(ext, () => {
        if (--left === 0) ended = outcome(frame.end());
      });
      for (let step = 1; step === 1 || ended; step++) {
        ended = undefined;
        expect(await outcome(frame.start(FRAME))).toBe('done');
        // The counter is set after the frame has started, so that just the requests of the
        // replacement are counted.
        left = step;
        const begun = await outcome(frame.replace(OTHER_FRAME));
        const how = await ended;
        if (how)
          expect({ step, how, phase: machine.job.phase }).toEqual({ step, how: 'done', phase: 'idle' });
        else expect([begun, machine.program?.motion]).toEqual(['done', OTHER_FRAME]);
      }
      // The native screens hold the last change back for a moment.
      left = 0;
      // The frame is ended once by the phone and once on the machine. In both cases a new outline
      // must be refused and must not bring the frame back, while a plain start still works.
      for (const end of [() => frame.end(), () => machine.job.stop()]) {
        await end();
        await sleep(SETTLING);
        expect(await outcome(frame.replace(OTHER_FRAME))).not.toBe('done');
        expect(machine.job.phase).toBe('idle');
        expect(await outcome(frame.start(FRAME))).toBe('done');
        await sleep(SETTLING);
      }
    });

    test('frames the last outline, even if that comes while another one is still being sent', async () => {
      const { ext, frame, machine } = await connect(line);
      await frame.start(FRAME);
      await sleep(SETTLING);
      // The second change comes just before the second request of the first one, so two outlines
      // are on their way together.
      let left = 2;
      let changed: Promise<string> | undefined;
      onRequests(ext, () => {
        if (--left === 0) changed = outcome(frame.replace(OTHER_FRAME));
      });
      await outcome(frame.replace(FRAME));
      left = 0;
      // If the first change needs a single request, nothing has fired and the second one is sent
      // now. Either way OTHER_FRAME was asked for last and has to be on the machine.
      expect(await (changed ?? outcome(frame.replace(OTHER_FRAME)))).toBe('done');
      expect(machine.program?.motion).toBe(OTHER_FRAME);
    });

    test('takes another outline while its button has paused the frame, and none once the frame has ended', async () => {
      const { frame, machine } = await connect(line);
      expect(await outcome(frame.start(FRAME))).toBe('done');
      await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
      machine.pressButton();
      // The two outlines alternate, so each round brings one that the machine does not have yet
      // and its program proves the change.
      for (const outline of [OTHER_FRAME, FRAME]) {
        await sleep(SETTLING);
        expect(await outcome(frame.replace(outline))).toBe('done');
        expect(machine.program?.motion).toBe(outline);
      }
      machine.job.stop();
      await sleep(SETTLING);
      expect(await outcome(frame.replace(OTHER_FRAME))).not.toBe('done');
      expect(machine.job.phase).toBe('idle');
    });

    test.each(endings)('that begins late does not frame after the %s', async (_, end) => {
      const laser = await connect(line);
      const { frame, machine } = laser;
      // The machine takes the order up after 2500, while the ending comes after 1500 at the
      // latest. The frame is thus ended before it exists and has to be caught when it appears.
      machine.setSwitches({ orderDelay: 2500 });
      const takesUp = vi.spyOn(machine.job, 'prepare').mockClear();
      const framing = outcome(frame.start(FRAME));
      await Promise.race([framing, sleep(1500)]);
      expect(await outcome(end(laser))).toBe('done');
      await framing;
      await sleep(2 * SETTLING);
      // This shows that the late frame did arrive at this laser and was ended afterwards, so the
      // idle phase below does not come from an order that was dropped.
      if (line.Ext === Cm420Ext) expect(takesUp).toHaveBeenCalled();
      expect(machine.job.phase).toBe('idle');
    });
  });

  // Four ways in which a job can go on after a cancel that never arrived. If it simply burned on,
  // the app ends it after its new start. If somebody has held and continued it or started it anew,
  // that is a later decision and the job is kept.
  const cancelledRuns = lines
    .filter(({ name }) => ['Sablo', 'Sablo Max', 'Gavro', 'Fennow Max'].includes(name))
    .flatMap((line) => [
      { ...line, since: 'burns on', phase: 'idle' },
      { ...line, since: 'was out of reach by then', phase: 'idle' },
      { ...line, since: 'was held and goes on', phase: 'running' },
      { ...line, since: 'was started anew', phase: 'running' },
    ]);
  test.each(cancelledRuns)(
    'a $name that did not get the cancel until the app was closed, and $since, is $phase after its new start',
    async ({ since, phase, ...line }) => {
      const { job, machine, part, loseLink, showOwnJob, becomes } = await connect(line);
      // This matches the last two cases. The pattern needs " and goes on", as "burns on" must not
      // count.
      const isHeld = / and goes on| anew/.test(since);
      await showOwnJob();
      machine.pressButton();
      await becomes('START_PROCESS');
      await sleep(SETTLING);
      // The cancel gets lost in two ways: either there is no link at all, or the link is open and
      // the machine does not answer.
      if (since.includes('out of reach')) loseLink();
      else machine.setSwitches({ silent: true });
      // The cancel can't finish while the machine is out of reach, so it is not awaited. The catch
      // keeps its failure from failing the test.
      job.cancel().catch(() => undefined);
      await sleep(SETTLING);
      part();
      machine.setSwitches({ silent: false });
      // The app is closed by now, so it sees neither this pause nor what follows. It has to find
      // out after its new start.
      if (isHeld) machine.job.pause();
      await sleep(2 * SETTLING);
      // The new run has the same task id as the cancelled one, so the id alone can't tell the app
      // that this job is to be kept.
      if (since === 'was started anew') machine.job.prepare({ kind: 'processing', taskId: OWN });
      if (isHeld) machine.job.start();
      // A new extension on the same task store stands for the app after its restart.
      await connect(line);
      await sleep(2 * SETTLING);
      expect(machine.job.phase).toBe(phase);
    },
  );

  test.each(lines.filter(({ sn }) => sn.startsWith('LR3') && !/SIM000[89]$/.test(sn)))(
    'a $name ends the trace of a calibration whose page is left, and no job of another phone',
    async (line) => {
      const { ext, machine, giveJob, becomes } = await connect(line);
      const { processor, focusCalibration } = ext as unknown as SabloMaxDevice;
      let left = 0;
      let abandoned: Promise<string> | undefined;
      onRequests(ext, () => {
        if (--left === 0) abandoned = outcome(focusCalibration.abandon());
      });
      do {
        abandoned = undefined;
        left++;
        // The requests count left down, so its value is saved here and restored after the round.
        // The next round then starts one higher: 1, 2, 3, until the trace is sent before the
        // counter reaches zero.
        const step = left;
        await outcome(processor.startCalibrationFrame(FRAME));
        await abandoned;
        if (abandoned) await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
        left = step;
      } while (abandoned);
      // The last round was not interrupted, so its trace is on the machine and the next call has
      // something to end.
      expect(machine.job.current?.kind).toBe('frame');
      await focusCalibration.abandon();
      await giveJob(OTHERS);
      machine.pressButton();
      await becomes('START_PROCESS');
      // By now the calibration has no trace of its own left, so leaving its page again must not
      // touch the other phone's job.
      await focusCalibration.abandon();
      expect(machine.job.phase).toBe('running');
    },
  );
}
