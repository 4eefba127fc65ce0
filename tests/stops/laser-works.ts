/*
 * Collects the works that the tests of the lasers hand to testLasers, grouped so that each test
 * can choose those its lasers support. Works of one kind share a table of stops, and everything
 * acts on the extension it is given, so the same tables serve several lasers. Long moves of the
 * head go through onItsWay, which lets begin resolve after at most 10,000 of the 15,000 ms of
 * HEAD_MOVE, so that a move is still under way when begin returns.
 */
import { sleep } from '@/common/timing';
import type { CalibrationCalls } from '@/exts/laser/calibration/calibration-calls';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import type { Work } from './line';

/**
 * The intersection lets one table use the methods of the device and the calibration calls on the
 * same object.
 */
export type Laser = SabloMaxDevice & CalibrationCalls;
type LaserWork = Work<Laser>;
export type LaserWorks = Readonly<Record<string, LaserWork>>;

const leave = (ext: Laser) => ext.endFrameAndRuns();
const cancelJob = (ext: Laser) => ext.processManager.cancel();

const frameStops: LaserWork['stops'] = {
  cancel: (ext) => ext.stopWalkBorder(),
  'cancel job': cancelJob,
  leave,
};
/**
 * endFocus() serves the focus by hand, the homing and the auto focus alike, so these three works
 * share this table.
 */
const headStops: LaserWork['stops'] = { stop: (ext) => ext.control.endFocus(), leave };
const photoStops: LaserWork['stops'] = { cancel: (ext) => ext.cancelTakePhoto(), leave };
/**
 * 'leave page' gives up just the alignment, while `leave` goes through the same call as for the
 * other works.
 */
const alignmentStops: LaserWork['stops'] = {
  clear: (ext) => ext.calibClear(),
  'leave page': (ext) => ext.redBlueCalibration.abandon(),
  leave,
};
const focusStops: LaserWork['stops'] = {
  cancel: (ext) => ext.focusCancel(),
  'leave page': (ext) => ext.focusCalibration.abandon(),
  leave,
};

const FRAME = 'G90\nG0X60Y50\nG1X80Y50S40F60000\nG1X80Y60\n';
/**
 * Starts at X70 instead of X60, so that the frame which replaces the first one differs from it.
 */
const OTHER_FRAME = 'G90\nG0X70Y50\nG1X90Y50S40F60000\n';
const MATERIAL = { power: 10, platformThickness: 17.2, thickness: 3 };
const OFFSETS = { redX: 0.2, redY: 0.2, blueX: 0.2, blueY: 0.2 };

/** How long a head takes to move to another height, in ms. */
export const HEAD_MOVE = 15_000;
/** Ends before the head has arrived, so that one which is not stopped is still moving afterwards. */
const onItsWay = (move: Promise<unknown>) => Promise.race([move, sleep(HEAD_MOVE / 1.5)]);

/** The works of every laser with a camera. */
export const laserWorks: LaserWorks = {
  'a frame': { begin: (ext) => ext.startWalkBorder(FRAME), stops: frameStops },
  'another frame': {
    // A frame has to be there already, since begin replaces one instead of starting it.
    prepare: (ext) => ext.startWalkBorder(FRAME),
    begin: (ext) => ext.replaceWalkBorder(OTHER_FRAME),
    stops: frameStops,
  },
  'a job': {
    // With autoStart the upload leads straight into the job, so a stop can meet either of them;
    // hence one stop for the job and one for the upload.
    begin: (ext) => ext.processManager.uploadGCode({ autoStart: 1 }),
    stops: { cancel: cancelJob, 'cancel upload': (ext) => ext.processManager.cancelUploadGCode() },
  },
  'the start of a job': {
    // Without autoStart the job stays on the machine and waits for startProcess().
    prepare: (ext) => ext.processManager.uploadGCode(),
    begin: (ext) => ext.processManager.startProcess(),
    stops: { cancel: cancelJob, pause: (ext) => ext.processManager.pause() },
  },
  'the same job again': {
    async prepare(ext, machine) {
      await ext.processManager.uploadGCode({ autoStart: 1 });
      // Ends the first run at once instead of waiting for its whole duration. The second that
      // follows leaves the phone time to learn of the end.
      machine.job.finish();
      await sleep(1000);
      // Set only after the first run, so that just the upload in begin counts as a repetition.
      ext.againProcess = true;
    },
    begin: (ext) => ext.processManager.uploadGCode({ autoStart: 1 }),
    stops: { cancel: cancelJob, 'cancel upload': (ext) => ext.processManager.cancelUploadGCode() },
  },
  'a job that a loss of power has cut off': {
    // The interruption is written straight into the machine, which spares the test a real job and
    // a loss of power. The work then begins with the request to resume it.
    async prepare(_, machine) {
      machine.interrupted = { job: { kind: 'processing', taskId: 'T1' }, worked: 500 };
    },
    begin: (ext) => ext.apis!.setPowerResume!({ params: { action: 'start' } }),
    stops: { cancel: cancelJob },
  },
  'a focus by hand': { begin: (ext) => onItsWay(ext.handFocus(5)), stops: headStops },
  'the homing': { begin: (ext) => onItsWay(ext.reset()), stops: headStops },
  'an auto focus': { begin: (ext) => ext.autoFocus(), stops: headStops },
};

export const photoWorks: LaserWorks = {
  'a photo of the bed': { begin: (ext) => ext.setBackGroundImg(), stops: photoStops },
  'a photo of material': {
    begin: (ext) => ext.takePhotoForSmartPaper({ thickness: 3 }),
    stops: photoStops,
  },
  'a photo of the holes in the bed': {
    // This photo belongs to the consistency calibration, so it is cancelled there and not through
    // cancelTakePhoto().
    begin: (ext) => ext.consistencyCapture(),
    stops: { cancel: (ext) => ext.consistencyCalibration.cancel(), leave },
  },
};

export const calibrationWorks: LaserWorks = {
  'a height for the focus': { begin: (ext) => onItsWay(ext.focusMoveZ(5)), stops: focusStops },
  'the homing for the focus': { begin: (ext) => onItsWay(ext.focusReset()), stops: focusStops },
  'the frame of focus marks': { begin: (ext) => ext.focusWalkBorder(), stops: focusStops },
  'the focus marks': { begin: (ext) => ext.focusUploadGcode(MATERIAL), stops: focusStops },
  'the marks of an alignment': {
    // The engraving is asked for only once the reset has resolved. Both belong to the work, so a
    // stop can also fall between them.
    async begin(ext) {
      await ext.calibResetToReady();
      await ext.calibStartEngraving();
    },
    stops: alignmentStops,
  },
};

/** The works that follow the marks of an alignment. Only some lasers trace one with their blue light. */
export const markWorks: LaserWorks = {
  'the storing of offsets': { begin: (ext) => ext.calibSetOffset(OFFSETS), stops: alignmentStops },
  'the zero of the height': { begin: (ext) => ext.zCalibration(), stops: alignmentStops },
  'a photo of marks': { begin: (ext) => ext.calibTakePhoto(), stops: alignmentStops },
  'a photo of a trace': {
    // This photo has its own call to clear up. The spread comes first in the stops, so the later
    // `clear` replaces the one of alignmentStops.
    begin: (ext) => ext.calibV2TakePhoto('blue'),
    stops: { ...alignmentStops, clear: (ext) => ext.calibV2Clear() },
  },
};
