/*
 * Maps each call of the new protocol, written as method and path, to the operation that answers
 * it. A caller picks the entry from `newCallsOf`, which spreads the model's own calls over the
 * common ones, so a model can replace a call by using the same key. A model with `hasOwnCallsOnly`
 * gets none of the common calls. Handlers wrapped in `command` change the machine and can be
 * refused, while the plain ones mostly read from it.
 */
import type { Machine } from './machine';
import {
  halt,
  machineInfo,
  pauseJob,
  peripheral,
  powerResume,
  prepareJob,
  progress,
  readConfigs,
  rename,
  replaceFrame,
  runningStatus,
  takeStart,
  workingInfo,
  writeConfigs,
} from './operations';
import { command, type MachineCalls, MachineRefusal } from './request';
import { changeWifi, listInterfaces, listNetworks } from './wifi';

/** Jobs, frames and reports from the app arrive as files of this type. */
const JOB_FILE = 1;

const info: MachineCalls[string] = (machine) => machineInfo(machine);
/** Accepts changes that have no effect on a simulated machine. */
const accept = command(() => ({}));

/**
 * The keys hold no version, because it is removed from the path before the lookup:
 * `/v1/device/configs` is found as `/device/configs`.
 */
const calls: MachineCalls = {
  'GET /device/machineInfo': info,
  'GET /platform/device/machine-info': info,
  'PUT /device/machineInfo': command((machine, { data }) => rename(machine, data.deviceName)),
  'GET /device/runtime-infos': (machine) => runningStatus(machine),
  'GET /device/configs': (machine, { data }) => readConfigs(machine, data.kv),
  'PUT /device/configs': command((machine, { data }) => writeConfigs(machine, data.kv)),
  'GET /device/statistics': (machine) => workingInfo(machine),
  'GET /device/alarms': ({ alarms }) => ({ alarm: alarms }),
  'PUT /device/mode': command((machine, { data }) => machine.setMode(data.mode)),
  'PUT /device/upgrade-mode': command(({ firmware }, { params }) =>
    params.mode === 'upgrade' ? firmware.burn() : firmware.prepare(),
  ),
  'POST /parts/control': command(({ accessories }, { data }) => accessories.pass(data)),
  'POST /passthrough': command(({ accessories }, { data }) => accessories.pass(data)),
  'POST /parts/firmware/upgrade': command(({ accessories }, { data }) => accessories.burn(data.filename)),
  'GET /parts/firmware/upgrade-progress': ({ accessories }) => accessories.progress,
  'POST /platform/device/reset-factory': command((machine) => machine.admission.forgetUsers()),
  'GET /peripheral/param': (machine, { params }) => peripheral(machine, params.type),
  'PUT /peripheral/param': accept,
  'POST /display/control': accept,
  'GET /wifi/ap-list': listNetworks,
  'GET /wifi/interfaces': listInterfaces,
  'PUT /wifi/credentials': command((machine, { data }) => changeWifi(machine, data)),
  'GET /log': () => ({ filename: 'device.log' }),

  'GET /processing/progress': (machine) => progress(machine),
  'GET /processing/powerResume': (machine) => powerResume(machine, 'query'),
  'PUT /processing/powerResume': command((machine, { params }) => powerResume(machine, params.action)),
  'PUT /processing/upload/config': command((machine, { data }) => {
    // A `gcodeType` that starts with `frame` takes precedence over `fileType`. So `frame` with
    // `txt` reads `tmpFrame.gcode`, `processing` with `txt` reads `tmp.gcode`, and everything else
    // reads `tmp.xf`. The app must have uploaded the file under that name before.
    const isFrame = data.gcodeType?.startsWith('frame');
    const job = data.fileType === 'txt' ? 'tmp.gcode' : 'tmp.xf';
    return prepareJob(machine, machine.files.path(JOB_FILE, isFrame ? 'tmpFrame.gcode' : job), data);
  }),
  'PUT /processing/frame/replace': command((machine, { data }) =>
    replaceFrame(machine, machine.files.path(JOB_FILE, 'tmpFrameNew.gcode'), data),
  ),
  'PUT /processing/state': command((machine, { params }) => {
    // Only a start returns something to the app, such as `LOCK` when the lid is open. Pause and
    // stop answer without data, and an unknown action is refused with 400.
    if (params.action === 'start') return takeStart(machine);
    if (params.action === 'pause') pauseJob(machine);
    else if (params.action === 'stop') halt(machine, 'stop');
    else throw new MachineRefusal(400, `no action ${params.action}`);
  }),
};

/** The instruction channel of the new protocol, which the cloud uses as well. */
export const newCallsOf = ({ ways }: Machine): MachineCalls => ({
  ...(!ways.hasOwnCallsOnly && calls),
  ...ways.calls?.new,
});
