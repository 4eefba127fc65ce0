import {
  focus,
  machineInfo,
  motionDelays,
  pauseJob,
  peripheral,
  progress,
  readConfigs,
  rename,
  runningStatus,
  startJob,
  workingInfo,
  writeConfigs,
} from './operations';
import { command, type MachineCalls } from './request';

const accept = command(() => ({}));
const stop = command(({ job }) => job.stop());

/** The HTTP port of the old protocol. Programs arrive by a call of their own: see old-protocol.ts. */
export const oldCalls: MachineCalls = {
  'GET /device/machineInfo': (machine) => machineInfo(machine),
  'POST /device/machineInfo': command((machine, { data }) => rename(machine, data.deviceName)),
  'GET /device/runningStatus': (machine) => runningStatus(machine),
  'GET /device/workingInfo': (machine) => workingInfo(machine),
  'POST /device/modeSwitch': accept,
  'POST /config/get': (machine, { data }) => readConfigs(machine, data.kv),
  'POST /config/set': command((machine, { data }) => writeConfigs(machine, data.kv)),
  'GET /alarm/getRecord': () => ({ alarm: [] }),
  'POST /time/sync': accept,
  'GET /system': ({ model }) => ({ package_version: model.firmware }),
  'GET /net/get_ap_list': () => [{ ssid: 'Workshop', level: 4 }],
  'GET /net/ifconfig': ({ address }) => [{ iface: 'wlan0', ip: address }],
  'GET /peripheral/ext_purifier': (machine) => peripheral(machine, 'ext_purifier'),
  'GET /peripheral/gap': (machine) => peripheral(machine, 'gap'),
  'GET /peripheral/machine_lock': (machine) => peripheral(machine, 'machine_lock'),
  'POST /peripheral/fill_light': accept,
  'POST /peripheral/ir_led': accept,
  'POST /peripheral/laser_head': accept,
  'POST /peripheral/motion_control': motionDelays,
  'POST /focus/control': command((machine, { data }) => focus(machine, data)),
  'POST /display/control': accept,
  'GET /cmd': accept,

  'GET /processing/progress': (machine) => progress(machine),
  'GET /processing/powerResume': () => ({ status: false }),
  'POST /processing/start': command((machine) => startJob(machine)),
  'GET /processing/pause': command((machine) => pauseJob(machine)),
  'GET /processing/stop': stop,
  'POST /processing/stop': stop,
};
