import type { Moment, Row } from './rows';

/** A step of a machine's extension: one of its requests, or how far one has come. */
export interface Step {
  call: string;
  /** Reached once the call has ended, or when it tells this share of its work. */
  when?: 'after' | number;
}

/** A machine for the table of moments. Another line of machines is another record. */
export interface MachineUnderTest {
  sn: string;
  /** Its firmware can't be reached through the cloud. */
  isLocalOnly?: boolean;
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

/** By the name that `npm run moments` takes. */
export const machinesUnderTest: Record<string, MachineUnderTest> = {
  new: {
    sn: 'LR320SIM0001',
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
  sablo: {
    sn: 'LR310SIM0008',
    steps: {
      starting: { call: 'startProcess' },
      resuming: { call: 'startProcess' },
      packing: { call: 'setConfigs' },
      'transfer begins': { call: 'uploadGcode' },
      'frame ordered': { call: 'uploadWalkBorder' },
    },
    onceFailed: [],
  },
  fennow: {
    sn: 'HN690SIM0020',
    steps: {
      'transfer begins': { call: 'uploadGcode' },
      'frame ordered': { call: 'uploadFrameGcode' },
    },
    onceFailed: [],
  },
  gavro: {
    sn: 'CM420SIM0042',
    steps: {
      starting: { call: 'startProcess' },
      resuming: { call: 'resumePrint' },
      packing: { call: 'gotoPosition' },
      'transfer begins': { call: 'uploadGcodeFile' },
      'all transferred': { call: 'uploadGcodeFile', when: 'after' },
      'half transferred': { call: 'uploadGcodeFile', when: 0.5 },
      ordered: { call: 'uploadGcodeParameter' },
      'frame ordered': { call: 'setWalkBorderParam' },
    },
    onceFailed: [],
  },
  uv: {
    sn: 'LR390SIM0090',
    steps: newProtocol,
    onceFailed: [row('starting', 'late', 'pm')],
  },
};
