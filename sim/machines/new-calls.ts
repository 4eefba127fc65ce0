import {
  focus,
  machineInfo,
  motionDelays,
  pauseJob,
  peripheral,
  prepareJob,
  progress,
  readConfigs,
  rename,
  replaceFrame,
  runningStatus,
  startJob,
  workingInfo,
  writeConfigs,
} from './operations';
import { command, type MachineCalls, MachineRefusal } from './request';

/** Jobs, frames and reports from the app arrive as files of this type. */
const JOB_FILE = 1;

const info: MachineCalls[string] = (machine) => machineInfo(machine);
/** Changes that show nowhere on a simulated machine. */
const accept = command(() => ({}));

/** The instruction channel of the new protocol, which the cloud uses as well. */
export const newCalls: MachineCalls = {
  'GET /device/machineInfo': info,
  'GET /platform/device/machine-info': info,
  'PUT /device/machineInfo': command((machine, { data }) => rename(machine, data.deviceName)),
  'GET /device/runtime-infos': (machine) => runningStatus(machine),
  'GET /device/configs': (machine, { data }) => readConfigs(machine, data.kv),
  'PUT /device/configs': command((machine, { data }) => writeConfigs(machine, data.kv)),
  'GET /device/statistics': (machine) => workingInfo(machine),
  'GET /device/alarms': () => ({ alarm: [] }),
  'PUT /device/mode': accept,
  'POST /platform/device/reset-factory': command((machine) => machine.admission.forgetUsers()),
  'GET /motion_control/paramter': motionDelays,
  'PUT /motion_control/paramter': accept,
  'GET /peripheral/param': (machine, { params }) => peripheral(machine, params.type),
  'PUT /peripheral/param': accept,
  'GET /laser-head/parameter': () => ({ laserReady: true }),
  'PUT /laser-head/parameter': accept,
  'GET /laser-head/focus/parameter': (machine, { data }) => focus(machine, { action: 'coord', ...data }),
  'POST /laser-head/focus/control': command((machine, { data }) => focus(machine, data)),
  'PUT /camera/exposure': accept,
  'POST /display/control': accept,
  'POST /cnc/cmd': accept,
  'GET /wifi/ap-list': () => [{ ssid: 'Workshop', level: 4 }],
  'GET /log': () => ({ filename: 'device.log' }),

  'GET /processing/progress': (machine) => progress(machine),
  'GET /processing/powerResume': () => ({ status: false }),
  'PUT /processing/powerResume': accept,
  'PUT /processing/upload/config': command((machine, { data }) => {
    const isFrame = data.gcodeType?.startsWith('frame');
    return prepareJob(machine, machine.files.path(JOB_FILE, isFrame ? 'tmpFrame.gcode' : 'tmp.xf'), data);
  }),
  'PUT /processing/frame/replace': command((machine) =>
    replaceFrame(machine, machine.files.path(JOB_FILE, 'tmpFrameNew.gcode')),
  ),
  'PUT /processing/state': command((machine, { params }) => {
    if (params.action === 'start') startJob(machine);
    else if (params.action === 'pause') pauseJob(machine);
    else if (params.action === 'stop') machine.job.stop();
    else throw new MachineRefusal(400, `no action ${params.action}`);
  }),
};
