import type { Machine } from '@/sim/machines/machine';
import { garmentDesign, type PrintDesign, plateDesign } from '@/sim/machines/print-designs';
import { type AtMachine, atFilmPrinter, atUvPrinter } from './at-machine';
import {
  fennowCalls,
  filmCalls,
  gavroCalls,
  laserCalls,
  type NativeCalls,
  sabloCalls,
  uvCalls,
} from './native-calls';
import type { Moment, Row } from './rows';

/** A step of a machine's extension: one of its requests, or how far one has come. */
export interface Step {
  call: string;
  /** Reached once the call has ended, or when it reports this share of its work. */
  when?: 'after' | number;
}

/** A machine for the table of moments. Another line of machines is another record. */
export interface MachineUnderTest {
  sn: string;
  /** Its firmware can't be reached through the cloud. */
  isLocalOnly?: boolean;
  calls: NativeCalls;
  /** How a person handles the machine, if it is no laser. */
  at?(machine: Machine): AtMachine;
  /** The open project, for a machine whose jobs are made of it. */
  design?: PrintDesign;
  /** The machine begins as soon as it has the job. */
  startsByItself?: boolean;
  /** The stage that the machine reports for a frame, if it has none for frames. */
  frameStage?: string;
  /** After a confirmed cancel the machine may still have the job for a moment, but doesn't begin it. */
  takesUpLate?: boolean;
  /** A job that waits there stays when its cancel has failed, since it begins only when somebody starts it. */
  keepsWaiting?: boolean;
  /** Moments that its jobs don't have, and a page that it doesn't have. */
  lacks?: readonly (Moment | 'page')[];
  steps: Partial<Record<Moment, Step>>;
  /** What every run of the tests tries. */
  onceFailed: Row[];
}

const row = (moment: Moment, link: Row['link'], origin: Row['origin'], tap: Row['tap'] = 'cancel'): Row => ({
  moment,
  link,
  origin,
  tap,
});

const common: MachineUnderTest['steps'] = {
  packing: { call: 'createTarFile' },
  starting: { call: 'startPrint' },
  resuming: { call: 'startPrint' },
};

const newProtocol: MachineUnderTest['steps'] = {
  ...common,
  'transfer begins': { call: 'uploadGcode' },
  'half transferred': { call: 'uploadGcode', when: 0.5 },
  'all transferred': { call: 'uploadGcode', when: 'after' },
  ordered: { call: 'uploadGcodeConfig' },
  'frame ordered': { call: 'uploadWalkBorderConfig' },
};

const fennow: MachineUnderTest = {
  sn: 'HN690SIM0020',
  calls: fennowCalls,
  // Only the machine's own button starts and resumes a job.
  lacks: ['ordered', 'starting', 'resuming'],
  steps: {
    packing: { call: 'beforeUploadGcode' },
    'transfer begins': { call: 'uploadGcode' },
    'half transferred': { call: 'uploadGcode', when: 0.5 },
    'all transferred': { call: 'uploadGcode', when: 1 },
    'frame ordered': { call: 'uploadFrameGcode' },
  },
  onceFailed: [],
};

const laser = (sn: string): MachineUnderTest => ({
  sn,
  calls: laserCalls,
  steps: newProtocol,
  onceFailed: [],
});

const film: MachineUnderTest = {
  sn: 'PV210SIM0030',
  calls: filmCalls,
  at: atFilmPrinter,
  takesUpLate: true,
  keepsWaiting: true,
  design: garmentDesign({ frameWidth: 356, frameHeight: 460, whiteInkLayer: 'fill' }),
  lacks: ['packing', 'half transferred', 'finishing', 'frame ordered', 'framing'],
  steps: {
    'transfer begins': { call: 'uploadFile' },
    'all transferred': { call: 'uploadFile', when: 'after' },
    ordered: { call: 'createTask' },
    starting: { call: 'startTask' },
    resuming: { call: 'startTask' },
  },
  onceFailed: [],
};

/** By the name that `npm run moments` takes. */
export const machinesUnderTest: Record<string, MachineUnderTest> = {
  new: {
    sn: 'LR320SIM0001',
    calls: laserCalls,
    steps: newProtocol,
    onceFailed: [
      row('packing', 'up', 'page', 'others work'),
      row('ordered', 'late', 'pm'),
      row('ordered', 'very late', 'common', 'cancel upload'),
      row('starting', 'very late', 'pm'),
      row('running', 'silent', 'page'),
      row('running', 'only in the cloud', 'pm'),
      row('frame ordered', 'late', 'common', 'stop frame'),
    ],
  },
  old: {
    sn: 'LR320SIM0002',
    isLocalOnly: true,
    calls: laserCalls,
    steps: {
      ...common,
      'transfer begins': { call: 'uploadGCodeByNative' },
      'half transferred': { call: 'uploadGCodeByNative', when: 0.5 },
      'all transferred': { call: 'uploadGCodeByNative', when: 1 },
      'frame ordered': { call: 'uploadWalkBorder' },
    },
    onceFailed: [
      row('packing', 'up', 'common', 'others work'),
      row('all transferred', 'late', 'pm'),
      row('waiting', 'up', 'common', 'cancel upload'),
      row('starting', 'late', 'pm'),
      row('running', 'silent', 'pm'),
      row('frame ordered', 'very late', 'page', 'stop frame'),
    ],
  },
  uv: { ...laser('LR390SIM0090'), onceFailed: [row('starting', 'late', 'pm')] },
  'uv-class-4': laser('LR390SIM0094'),
  LR330: laser('LR330SIM0003'),
  LR380: laser('LR380SIM0005'),
  gavro: {
    sn: 'CM420SIM0042',
    calls: gavroCalls,
    frameStage: 'BEFORE_START',
    takesUpLate: true,
    steps: {
      packing: { call: 'goto' },
      'transfer begins': { call: 'uploadGcodeFile' },
      'half transferred': { call: 'uploadGcodeFile', when: 0.5 },
      'all transferred': { call: 'uploadGcodeFile', when: 'after' },
      ordered: { call: 'uploadGcodeParameter' },
      starting: { call: 'startProcess' },
      resuming: { call: 'resumePrint' },
      'frame ordered': { call: 'setWalkBorderParam' },
    },
    onceFailed: [],
  },
  sablo: {
    sn: 'LR310SIM0008',
    calls: sabloCalls,
    lacks: ['ordered', 'page'],
    steps: {
      packing: { call: 'setConfigs' },
      'transfer begins': { call: 'uploadGcode' },
      'half transferred': { call: 'uploadGcode', when: 0.5 },
      'all transferred': { call: 'uploadGcode', when: 1 },
      starting: { call: 'startProcess' },
      resuming: { call: 'startProcess' },
      'frame ordered': { call: 'uploadWalkBorder' },
    },
    onceFailed: [],
  },
  fennow,
  // With this firmware the frame is sent again for each round.
  'fennow-old': {
    ...fennow,
    sn: 'HN690SIM0021',
    steps: { ...fennow.steps, 'frame ordered': { call: 'uploadGcode' } },
  },
  film,
  'film-plus': { ...film, sn: 'PV230SIM0031' },
  plates: {
    sn: 'PV220SIM0022',
    calls: uvCalls,
    at: atUvPrinter,
    design: plateDesign('UV_PRINT', { frameWidth: 330, frameHeight: 420, whiteInkLayer: 'fill' }),
    startsByItself: true,
    takesUpLate: true,
    lacks: ['packing', 'half transferred', 'waiting', 'starting', 'finishing', 'frame ordered', 'framing'],
    steps: {
      ordered: { call: 'createTask' },
      'transfer begins': { call: 'processingUpload' },
      'all transferred': { call: 'notifyTaskInfo' },
      resuming: { call: 'processingControl' },
    },
    onceFailed: [],
  },
};
