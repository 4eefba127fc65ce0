/*
 * Tries the stops of a Gavro extension against one simulated machine that can bear a laser or an
 * inkjet head. A temporary folder holds the job, which is written again before each test. Each
 * connection starts with the laser head, and works that need the inkjet head change it in their
 * prepare step. Afterwards activityOf looks at movement, lights and state, and close restores the
 * laser head and cuts the power, because the machine is shared by all works.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { startFastClock } from '@/sim/machines/fast-clock';
import { createGavroPhone, type Gavro } from '@/sim/machines/gavro/test-phone';
import { joinExtension } from '@/sim/machines/join-extension';
import { startTestMachines } from '@/sim/machines/test-machines';
import type { Work } from './line';
import { partMachine } from './part-machine';
import { testStops } from './test-stops';

/**
 * Jobs and frames last ten minutes on the machine's clock, so that one which was not stopped is
 * still running when activityOf looks.
 */
const machines = await startTestMachines({ job: 600_000, frame: 600_000, done: 20, headMove: 1000 });
const machine = machines.machineOf('CM420SIM0042');
/**
 * mkdtemp adds random characters to the prefix, so that runs at the same time don't share a
 * folder.
 */
const folder = await mkdtemp(join(tmpdir(), 'gavro-stops-'));
const { writeJob, createExt } = createGavroPhone(folder);
afterAll(() => rm(folder, { recursive: true }));
beforeAll(() => startFastClock(50));
beforeEach(async () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  await writeJob();
  return () => vi.unstubAllGlobals();
});

type GavroWork = Work<Gavro>;
type Stops = GavroWork['stops'];

const LASER = 1;
const INKJET = 5;

/**
 * Changes the head of the machine and returns once the extension reports it. For INKJET that is
 * the type 'PRINTER', for LASER it is 'LASER_BLUE_10W'.
 */
async function bear(ext: Gavro, module: number): Promise<void> {
  machine.setSwitches({ module } as object);
  const type = module === INKJET ? 'PRINTER' : 'LASER_BLUE_10W';
  // waitFor calls this again as long as it throws, so each try asks for the head anew. If the type
  // never matches, the last error comes out and the test fails.
  await vi.waitFor(async () => {
    if ((await ext.getLaserHeadInfo()).type !== type) throw new Error('the head is not known yet');
  });
}
const bearInkjet = (ext: Gavro) => bear(ext, INKJET);

const leave = (ext: Gavro) => ext.endFrameAndRuns();
const ofOperation: Stops = { cancel: (ext) => ext.cancelActiveOperation(), leave };
const ofJob: Stops = {
  cancel: (ext) => ext.processManager.cancelProcessing(),
  'cancel the upload': (ext) => ext.processManager.cancelUploadGCode(),
  // The job is given up first, then frames and runs are ended. The result of the latter is
  // returned, so that its failure counts as a failure of the stop.
  leave(ext) {
    ext.processManager.abandon();
    return leave(ext);
  },
};

const makeJob = (ext: Gavro) => ext.processManager.uploadGCode({ autoStart: 1 });

testStops<Gavro>('gavro', {
  async connect(pass) {
    const ext = createExt();
    // Correcting and stitching yield fixed file names at once, so the works with photos need no
    // real image processing.
    vi.spyOn(ext.camera, 'correctOrFallback').mockResolvedValue('task/gcode.txt');
    vi.spyOn(ext.camera, 'runStitch').mockResolvedValue('all.jpg');
    const part = await joinExtension(ext as never, machine, pass);
    // Without this wait, a work could begin before the extension knows which head is on.
    await bear(ext, LASER);
    // Waits for the requests of the connection, which don't belong to the work.
    await sleep(1000);
    return {
      ext,
      machine,
      async close() {
        // Has to come before the power is cut: it waits until the machine has no connections left.
        await partMachine(ext, machine, part);
        // Without power the machine forgets its modes and lights. The next job is made for a laser.
        machine.setSwitches({ power: false, module: LASER } as object);
        machine.setSwitches({ power: true });
      },
    };
  },
  works: {
    'a measurement': { begin: (ext) => ext.accurateMeasure({ x: 50, y: 60 }), stops: ofOperation },
    'a repair of the Z axis': { begin: (ext) => ext.selfRepairZAxis(), stops: ofOperation },
    'a photo of an area': {
      begin: (ext) => ext.fetchMultiple({ x: 80, y: 60, width: 120, height: 90 }),
      stops: ofOperation,
    },
    'a photo from near': { begin: (ext) => ext.takeLocalPhoto({ x: 80, y: 60 }), stops: { leave } },
    'a photo of the bed': { begin: (ext) => ext.setBackGroundImg(), stops: { leave } },
    'a test of the inkjet head': {
      prepare: bearInkjet,
      begin: (ext) => ext.prePrintHeadTest({ acknowledgeInkLow: true }),
      stops: ofOperation,
    },
    'several moves': {
      begin: (ext) =>
        Promise.all([ext.gotoPosition({ x: 50, y: 60, z: 5 }), ext.homeLaserHead(), ext.homeLaserHead('Z')]),
      stops: { leave },
    },
    'a calibration of the vibration': {
      begin: (ext) => ext.startCalibrationVibration('vertical'),
      stops: { stop: (ext) => ext.stopCalibrationVibration('vertical'), leave },
    },
    'a frame': {
      begin: (ext) => ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n'),
      stops: {
        cancel: (ext) => ext.stopWalkBorder(),
        'cancel the job': (ext) => ext.processManager.cancelProcessing(),
        leave,
      },
    },
    'a burning job': { begin: makeJob, stops: ofJob },
    'a print': { prepare: bearInkjet, begin: makeJob, stops: ofJob },
    'the pause of a job': {
      prepare: makeJob,
      // The work is the pause itself, so what is tried here is a cancel that meets a pause still
      // on its way.
      begin: (ext) => ext.processManager.pauseProcessing(),
      stops: { cancel: ofJob.cancel! },
    },
    'a job that goes on': {
      // The job is paused before the work begins, because continueProcess() has to find one to go
      // on with.
      async prepare(ext) {
        await makeJob(ext);
        await ext.processManager.pauseProcessing();
      },
      // A job that goes on can be paused once more, so that stop is added to the usual ones of a
      // job.
      begin: (ext) => ext.processManager.continueProcess(),
      stops: { ...ofJob, pause: (ext) => ext.processManager.pauseProcessing() },
    },
  },
  activityOf({ ways, job }, stop) {
    const { state, isMoving, aimingLaser, lights } = ways.status!() as {
      state: string;
      isMoving: boolean;
      aimingLaser: boolean;
      lights: { near: number };
    };
    // Movement and lights are checked before the exceptions for 'pause' and 'leave', so those
    // never excuse them: after a pause with a paused job, a lit near lamp still gives 'its near
    // lamp is on'.
    if (isMoving) return 'its head moves';
    if (aimingLaser) return 'its aiming laser is on';
    if (lights.near) return 'its near lamp is on';
    // Accepted before the last check, which would report any state other than 'Idle', even for a
    // job that was paused on purpose.
    if (stop === 'pause' && job.phase === 'paused') return undefined;
    // A job that the machine already has goes on without the phone.
    if (stop === 'leave' && job.current?.kind === 'processing') return undefined;
    return state === 'Idle' ? undefined : `it is at "${state}"`;
  },
});
