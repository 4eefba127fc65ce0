/*
 * Tries the stops of the first two laser lines, with the same works for both. Each line has its
 * own simulated machine, and each connection gets a new extension that is joined to it through
 * `pass`. Preparations wait for the status that the phone holds, while activityOf looks at the
 * phase of the machine's job. Jobs are sent through the upload helper, and close parts the two
 * sides before it brings the head to rest.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeAll, beforeEach, describe, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import type { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import { startFastClock } from '@/sim/machines/fast-clock';
import { joinExtension } from '@/sim/machines/join-extension';
import { laserLines } from '@/sim/machines/laser-lines';
import { createSabloOnPhone } from '@/sim/machines/sablo-phone';
import { startTestMachines } from '@/sim/machines/test-machines';
import type { Work } from './line';
import { partMachine } from './part-machine';
import { testStops } from './test-stops';

const machines = await startTestMachines({ job: 60_000, frame: 60_000, done: 20, headMove: 8000 });
beforeAll(() => startFastClock(20));
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  for (const level of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  // The store is set on the class and so shared by its managers. A new IDBFactory for each test
  // keeps tasks stored by one test from turning up in the next.
  BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
  return () => vi.unstubAllGlobals();
});

const FRAME = 'G90\nG0X60Y50\nG1X80Y50S40F60000\n';
const OTHER_FRAME = 'G90\nG0X70Y50\nG1X90Y50S40F60000\n';

const leave = (ext: Lr310Ext) => ext.endFrameAndRuns();
const cancel = (ext: Lr310Ext) => ext.deviceCommandPort.cancelProcessing();
const pause = (ext: Lr310Ext) => ext.deviceCommandPort.pauseProcessing();
const frameStops: Work<Lr310Ext>['stops'] = {
  cancel: (ext) => ext.deviceCommandPort.stopWalkBorder(),
  'cancel job': cancel,
  leave,
};
/**
 * Takes the settings first and returns a function of the extension, so that upload(true) can stand
 * directly as a begin or prepare. The task is 'T1' each time.
 */
const upload =
  (autoStart: boolean, gcodePath = 'task/gcode.txt') =>
  (ext: Lr310Ext) =>
    ext.processingJob.uploadJob({ gcodePath, taskId: 'T1', autoStart });

/** The works of a Sablo. An app can't stop its head. */
const works: Readonly<Record<string, Work<Lr310Ext>>> = {
  'a frame': {
    begin: (ext) => ext.processingJob.startWalkBorder({ gcode: FRAME }),
    stops: frameStops,
  },
  'another frame': {
    prepare: (ext) => ext.processingJob.startWalkBorder({ gcode: FRAME }),
    begin: (ext) => ext.frame.replace(OTHER_FRAME),
    stops: frameStops,
  },
  'a job': {
    begin: upload(true),
    stops: { cancel, 'cancel upload': (ext) => ext.processManager.cancelUploadGCode() },
  },
  'a job that warms its laser up': {
    async begin(ext) {
      // Takes another path than the default one, for the job that warms up. The status request
      // afterwards is part of the work, so a stop can also meet it.
      await upload(true, 'task/warm.txt')(ext);
      await ext.getCurrentStatus();
    },
    stops: { cancel, 'cancel upload': (ext) => ext.processManager.cancelUploadGCode() },
  },
  'the start of a job': {
    prepare: upload(false),
    begin: (ext) => ext.processManager.start(),
    stops: { cancel, pause },
  },
  'going on with a job': {
    // Each step waits until the phone has seen the one before: START_PROCESS before the pause,
    // PAUSE_PROCESS before the work begins. Otherwise continueProcess() could come while the phone
    // still takes the job for a running one.
    async prepare(ext) {
      await upload(true)(ext);
      await vi.waitUntil(() => ext.deviceInfo.currentStatus === 'START_PROCESS');
      await pause(ext);
      await vi.waitUntil(() => ext.deviceInfo.currentStatus === 'PAUSE_PROCESS');
    },
    begin: (ext) => ext.processManager.continueProcess(),
    stops: { cancel, pause },
  },
  'the homing': { begin: (ext) => ext.focus.initOrigin(), stops: { leave } },
  'a focus': { begin: (ext) => ext.focus.focusToThickness(5), stops: { leave } },
};

// The cast to Lr310Ext further down lets both lines use the one table of works, which is typed for
// that extension.
describe.each(laserLines.slice(0, 2))('$name', ({ sn, Ext }) => {
  const machine = machines.machineOf(sn);
  testStops<Lr310Ext>('sablo', {
    async connect(pass) {
      const { ext } = createSabloOnPhone(Ext as typeof Lr310Ext);
      const part = await joinExtension(ext, machine, pass);
      // Waits for the requests of the connection, which don't belong to the work.
      await sleep(1000);
      return {
        ext,
        machine,
        async close() {
          // Comes first, so that no phone is connected any more when the button ends a movement.
          await partMachine(ext, machine, part);
          // Only this button stops the head. Otherwise the next phone would get the report of its end.
          for (const focusButton of [true, false]) machine.setSwitches({ focusButton } as object);
        },
      };
    },
    works,
    activityOf({ job: { phase } }, stop) {
      // A pause may leave a job that is 'paused', or one that is 'ready' because it had not
      // started yet. After 'cancel' the same job gives 'it is ready'.
      const isHeld = stop === 'pause' && (phase === 'paused' || phase === 'ready');
      return phase === 'idle' || isHeld ? undefined : `it is ${phase}`;
    },
  });
});
