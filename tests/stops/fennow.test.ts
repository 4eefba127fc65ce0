/*
 * Hands testStops the works of a FennowMaxExt, each with the stops that can end it, once for a
 * machine with new firmware and once for one with old firmware. For a connection, connect creates
 * an extension, joins it to the simulated machine through `pass` and lets the connection's own
 * requests pass; activityOf later reads the machine's job to tell what still runs. The machines
 * are started once and shared by the tests, so close has to bring them to rest. The `flow`
 * variable is shared too: the calibration's begin sets it and its stops read it.
 */
import { beforeAll, beforeEach, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { type CalibLaserFlow, calibLaserFlow } from '@/exts/FennowMax/calibration/flow';
import type { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { moveZByStep } from '@/exts/FennowMax/focus/height';
import { startFastClock } from '@/sim/machines/fast-clock';
import { createFennowOnPhone, hideProgress, prepare, send } from '@/sim/machines/fennow-phone';
import { joinExtension } from '@/sim/machines/join-extension';
import { startTestMachines } from '@/sim/machines/test-machines';
import type { Work } from './line';
import { partMachine } from './part-machine';
import { testStops } from './test-stops';

/**
 * Doubles as the frame time of the simulated machines, so the wait of two rounds in 'a frame'
 * (4000 ms) goes past the end of the first one.
 */
const ROUND_MS = 2000;
const machines = await startTestMachines({ job: 600_000, frame: ROUND_MS, done: 20, headMove: 1000 });
beforeAll(() => startFastClock());
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  // Vitest runs a function returned from beforeEach after the test, so the stubbed globals don't
  // outlive it.
  return () => vi.unstubAllGlobals();
});

type FennowWork = Work<FennowMaxExt>;
type Stops = FennowWork['stops'];

const FRAME = 'G90\nG0X10Y10\n';
const PLACE = { x: 100, y: 100 };

const leave = (ext: FennowMaxExt) => ext.endFrameAndRuns();
const cancel = (ext: FennowMaxExt) => ext.job.cancel();
const ofHead: Stops = { cancel, leave };
const ofFrame: Stops = { stop: (ext) => ext.stopWalkBorder(), cancel, leave };

/**
 * Has no value until 'a calibration' begins. The stops there reach it through arrow functions, so
 * they get the flow of the current run and not the value from when the table was built.
 */
let flow: CalibLaserFlow;

async function sendJob(ext: FennowMaxExt): Promise<void> {
  const check = await send(ext);
  // Any outcome but 'success' becomes a rejection, so a refused job can't pass for one that has
  // begun.
  if (check !== 'success') throw new Error(`refused by ${check}`);
}

const works: Record<string, FennowWork> = {
  'a frame': {
    async begin(ext) {
      await ext.startWalkBorder(FRAME);
      // With older firmware the app orders each round again.
      await sleep(2 * ROUND_MS);
    },
    stops: ofFrame,
  },
  'a focus': { prepare: (ext) => ext.moveGoTo(PLACE), begin: (ext) => ext.autoFocus(), stops: ofHead },
  'a measurement': { begin: (ext) => ext.measure(PLACE), stops: ofHead },
  'several moves': {
    begin: (ext) =>
      Promise.all([ext.moveGoTo(PLACE), ext.moveGoToWithCheck({ x: 50, y: 50 }), ext.resetHome()]),
    stops: ofHead,
  },
  'steps of the height': {
    // The numbers only make two calls: both steps go down, and the second doesn't wait for the
    // first.
    begin: (ext) => Promise.all([1, 2].map(() => moveZByStep(ext, { direction: 'down' }))),
    stops: ofHead,
  },
  'a calibration': {
    async begin(ext) {
      flow = calibLaserFlow(ext);
      // Registered before process() is called, so that the flow hears of status changes from its
      // first step on.
      ext.on('UPDATE_DEVICE_INFO', ({ currentStatus }) => flow.handleProcessingEvent(currentStatus));
      ext.openCalibration('LASER', 'DeviceSettings');
      await flow.process();
    },
    stops: {
      cancel: () => flow.cancel(),
      'leave the page': () => flow.leave(),
      'cancel the job': cancel,
      leave,
    },
  },
  'the marks of a calibration': { begin: (ext) => ext.uploadCalibLaserGcode(3), stops: ofHead },
  'the marks for a photo': { begin: (ext) => ext.uploadGcodeByHTTP(FRAME, 'Laser'), stops: ofHead },
  'a job': {
    prepare,
    begin: sendJob,
    stops: {
      cancel,
      'cancel the upload': (ext) => ext.job.cancelUpload(),
      leave(ext) {
        ext.job.abandon();
        return leave(ext);
      },
    },
  },
  'the pause of a job': {
    async prepare(ext) {
      await prepare(ext);
      await sendJob(ext);
      // The machine is found by the serial number of the connected device, since both firmware
      // versions share this table.
      machines.machineOf(ext.deviceInfo.snCode!).pressButton();
      await vi.waitUntil(() => ext.deviceInfo.currentStatus === 'START_PROCESS');
    },
    begin: (ext) => ext.job.pause(),
    stops: { cancel },
  },
};

const machinesByFirmware = { 'new firmware': 'HN690SIM0020', 'old firmware': 'HN690SIM0021' };
// The firmware is added to each title: 'a frame' becomes 'a frame, old firmware', which keeps the
// two sets apart.
for (const [firmware, sn] of Object.entries(machinesByFirmware)) {
  const machine = machines.machineOf(sn);
  testStops<FennowMaxExt>('fennow', {
    async connect(pass) {
      const { ext } = createFennowOnPhone();
      const part = await joinExtension(ext, machine, pass);
      hideProgress(ext);
      // Waits for the requests of the connection, which don't belong to the work.
      await sleep(1000);
      return {
        ext,
        machine,
        close: () => partMachine(ext, machine, part),
      };
    },
    works: Object.fromEntries(Object.entries(works).map(([title, work]) => [`${title}, ${firmware}`, work])),
    activityOf({ job }, stop) {
      // A job that the machine already has waits for its button without the phone.
      if (stop === 'leave' && job.current?.taskId) return undefined;
      // After 'cancel', a paused job of the kind 'processing' gives "it has a processing that is
      // paused".
      return job.phase === 'idle' ? undefined : `it has a ${job.current!.kind} that is ${job.phase}`;
    },
  });
}
