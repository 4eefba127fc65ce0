import type { OrderName, OwnTap } from './page-side';
import type { Origin } from './rows';

/** The values for the calls of the native screens. */
export interface Given {
  /** With 1, the machine begins as soon as it has the job. */
  autoStart: number;
  frame: string;
  vyxPath: string;
  canvasId: string;
}

export type NativeCall = readonly [url: string, payload?: object];
/** The calls that are made for one order, one after the other. */
export type CallsOf = (given: Given) => readonly NativeCall[];

/**
 * The calls, by who makes them. An order without calls here is a command of the page, or of the extension's own `job` or
 * `frame`.
 */
export type NativeCalls = Readonly<Partial<Record<OrderName | OwnTap, Partial<Record<Origin, CallsOf>>>>> & {
  /** Called before each job. */
  readonly prepare?: CallsOf;
};

const call =
  (url: string): CallsOf =>
  () => [[url]];

const common = {
  cancel: { pm: call('pm/cancelProcessing'), common: call('cancelProcess') },
  'cancel upload': { pm: call('pm/cancelUploadGCode'), common: call('cancelUploadGcode') },
  'stop frame': { common: call('stopWalkBorder') },
} satisfies NativeCalls;

export const laserCalls: NativeCalls = {
  ...common,
  job: {
    pm: ({ autoStart }) => [['uploadGCodeWithCheck', { autoStart }]],
    common: call('uploadGcode'),
  },
  start: { pm: call('pm/startProcess'), common: call('pm/startProcess') },
  frame: { common: ({ vyxPath }) => [['walkBorder', { vyxPath }]] },
};

export const gavroCalls: NativeCalls = {
  ...laserCalls,
  start: { pm: call('pm/startProcess'), common: call('continueProcess') },
  frame: { common: ({ frame }) => [['cm420/startWalkBorder', { gcode: frame }]] },
};

const sabloJob: CallsOf = ({ autoStart }) => [
  ['lr310/uploadGcode', { gcodePath: 'task/gcode.txt', autoStart: Boolean(autoStart) }],
];
const sabloFrame: CallsOf = ({ frame }) => [['lr310/startWalkBorder', { gcode: frame }]];

export const sabloCalls: NativeCalls = {
  ...common,
  job: { pm: sabloJob, common: sabloJob },
  start: { pm: call('pm/continueProcess'), common: call('continueProcess') },
  frame: { pm: sabloFrame, common: sabloFrame },
  cancel: { pm: call('pm/cancelProcessing'), common: call('lr310/cancelProcessing') },
  'stop frame': { pm: call('lr310/stopWalkBorder'), common: call('stopWalkBorder') },
};

const fennowFrame: CallsOf = ({ frame }) => [['fennowm/startWalkBorder', { gcode: frame }]];

export const fennowCalls: NativeCalls = {
  job: laserCalls.job,
  frame: { pm: fennowFrame, common: fennowFrame },
  cancel: { pm: call('fennowm/cancelProcess'), common: call('cancelProcess') },
  'cancel upload': common['cancel upload'],
  'stop frame': { pm: call('fennowm/stopWalkBorder'), common: call('stopWalkBorder') },
};

const byAll = (calls: CallsOf) => ({ page: calls, pm: calls, common: calls });

/** A print is made of the open project each time. */
const prepare: CallsOf = ({ vyxPath, canvasId }) => [['pm/generateGcodeFromVyx', { vyxPath, canvasId }]];

export const filmCalls: NativeCalls = {
  ...common,
  prepare,
  job: byAll(call('pv/startRipProcessForKws')),
  start: { pm: call('pm/startProcess') },
};

export const uvCalls: NativeCalls = {
  ...common,
  prepare,
  job: byAll(() => [['pm/startTask', { params: { headProtectAction: 'skip' } }]]),
  start: { pm: call('pm/continueProcess'), common: call('pv/continueProcess') },
  cancel: { pm: call('pm/cancelProcessing'), common: call('pv/cancelProcessing') },
};
