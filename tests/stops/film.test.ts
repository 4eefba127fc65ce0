/*
 * Tries the stops of a film printer's extension against one simulated printer that all works
 * share. In connect the app is started, its own task loop is switched off, and the printer's
 * status is given to the extension once a second instead. The works then start prints, motions and
 * pumps, and activityOf judges what is left by the printer's phase. As a print can stay in the
 * queue after a stop, close empties the queue and switches the printer off and on before the next
 * connection.
 */
import { beforeEach, vi } from 'vitest';
import { failureText } from '@/common/failure-text';
import { sleep } from '@/common/timing';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { type RunningStatus, runningFields } from '@/exts/film/task-list/device-status';
import { startFastClock } from '@/sim/machines/fast-clock';
import { startFilmPrinters } from '@/sim/machines/film/test-app';
import type { Work } from './line';
import { testStops } from './test-stops';

type Stops = Work<FilmPrinterExt>['stops'];

const MODEL = 'PV210';
const { machineOf, startApp, closeApp, prepare, openPage } = await startFilmPrinters({ job: 100_000 });
const machine = machineOf(MODEL);
/**
 * A function, not a value, because the phase changes while a work runs and has to be read afresh.
 */
const phase = () => machine.ways.phase!();
beforeEach(() => startFastClock());

/** The states in which a print may stay in the queue after each stop. */
const leftBehind: Partial<Record<string, string[]>> = {
  pause: ['paused', 'wait_print'],
  // A late start of the first print hits the second one, which the app then pauses.
  'cancel the first': ['wait_print', 'paused'],
};

const leave = (ext: FilmPrinterExt) => ext.endFrameAndRuns();
const cancel = ({ processManager }: FilmPrinterExt) => processManager.cancel();
const ofPrint: Stops = {
  cancel,
  // Swallows just the failure whose text contains 'nothing is printed'. Any other one is thrown
  // again, so that the stop counts as failed.
  async pause({ processManager }) {
    await processManager.pause().catch((error) => {
      // A print that has not begun can't be paused, but must not begin either.
      if (!failureText(error).includes('nothing is printed')) throw error;
    });
  },
};

async function send(ext: FilmPrinterExt): Promise<void> {
  await prepare(ext);
  await ext.processManager.startRipProcessForKws();
}

testStops<FilmPrinterExt>('film', {
  async connect(pass) {
    const ext = await startApp(MODEL, { pass });
    // The loop would send a request every second.
    ext.taskController.stopTaskLoop();
    // Stopping the loop ends just the one that runs; with this mock, a later call of initTaskLoop
    // can't start it again.
    vi.spyOn(ext.taskController, 'initTaskLoop').mockReturnValue();
    const tellStatus = () => ext.updateDeviceInfo(runningFields(machine.ways.status!() as RunningStatus));
    // Takes over from the loop: the status is read straight from the simulated printer, so it
    // reaches the extension without a request through `pass`.
    const telling = setInterval(tellStatus, 1000);
    return {
      ext,
      machine,
      async close() {
        // The timer has to end before the app is closed, or it would go on updating an extension
        // that is no longer in use.
        clearInterval(telling);
        closeApp(ext);
        machine.setSwitches({ power: false, asleep: false } as object);
        // The printer's own handler is called directly, so these stops don't go through `pass` and
        // don't need a connected app.
        const { 'POST /processing/stop': stop } = machine.ways.calls!.new!;
        // One stop may let the next print in the queue come up, so it is repeated until the phase
        // is 'idle'.
        while (phase() !== 'idle') await stop!(machine, {} as never);
        machine.setSwitches({ power: true });
        await sleep(4000);
      },
    };
  },
  works: {
    'a print': {
      prepare: send,
      begin: ({ processManager }) => processManager.start(),
      stops: ofPrint,
    },
    'a head move': {
      begin: (ext) => ext.movePrintHead('x', 1),
      stops: { 'a lifted finger': (ext) => ext.motionStop(), leave },
    },
    'a print that goes on': {
      // Going on needs a print that was started and then paused, so both happen before the work
      // itself begins.
      async prepare(ext) {
        await send(ext);
        await ext.processManager.start();
        await ext.processManager.pause();
      },
      begin: ({ processManager }) => processManager.continueProcess(),
      stops: ofPrint,
    },
    'a print ahead of another': {
      // Two prints are sent, so that the start below concerns the first one while the second waits
      // behind it.
      async prepare(ext) {
        await send(ext);
        await send(ext);
      },
      begin: ({ processManager }) => processManager.start(),
      stops: {
        async 'cancel the first'(ext) {
          await cancel(ext);
          // This happens within a second anyway: from then on the app follows the next print.
          await ext.taskController.updateTaskData();
        },
        pause: ofPrint.pause!,
      },
    },
    'a print on its way to a sleeping printer': {
      // The printer falls asleep only after the print is prepared. The wait makes sure that the
      // app knows of it before the transfer begins.
      async prepare(ext) {
        await prepare(ext);
        machine.setSwitches({ asleep: true } as object);
        await vi.waitUntil(() => ext.deviceInfo.curStatus === 'P_SLEEP');
      },
      begin: ({ processManager }) => processManager.startRipProcessForKws(),
      stops: {
        cancel,
        'cancel the transfer': ({ processManager }) => processManager.cancelUpload(),
        async leave(ext) {
          // Read before abandon(), so that the choice below rests on the state at the moment of
          // leaving.
          const { isTransferring } = ext.processManager;
          ext.processManager.abandon();
          // A print that was sent by then stays there, and waits for its start.
          if (!isTransferring) await cancel(ext);
        },
      },
    },
    'a print of a page': {
      prepare: (ext) => openPage(ext),
      async begin({ processManager }) {
        await processManager.createPVTask();
        // The printer asks for its data by itself.
        await sleep(15_000);
      },
      stops: { cancel },
    },
    'a calibration': {
      async begin(ext) {
        await ext.startAutoCalibration();
        // Keeps the work pending after startAutoCalibration() has resolved, with a look at
        // calibrationAbort every 500 ms.
        while (!ext.calibration.calibrationAbort) await sleep(500);
      },
      stops: { cancel: (ext) => ext.cancelCalibration(), leave },
    },
    'film through the roaster': {
      begin: (ext) => ext.roasterFeedPapel(100),
      stops: { stop: (ext) => ext.roasterStopMotion(), leave },
    },
    powder: {
      begin: (ext) => ext.powderLoop('start', 'loop'),
      stops: { stop: (ext) => ext.powderLoop('stop', 'loop'), leave },
    },
    'an ink pump': {
      begin: (ext) => ext.inkExtraction(),
      stops: { cancel: (ext) => ext.cancelInkExtraction() },
    },
    'a way home': {
      begin: (ext) => ext.resetHead(),
      stops: { 'stop the head': (ext) => ext.motionStop() },
    },
  },
  activityOf(_, stop) {
    const now = phase();
    // A stop without an entry gets an empty list, so that only 'idle' will do. The phase 'paused'
    // is fine after 'pause', but after 'cancel' it gives 'it is at "paused"'.
    const { [stop]: left = [] } = leftBehind;
    return ['idle', ...left].includes(now) ? undefined : `it is at "${now}"`;
  },
});
