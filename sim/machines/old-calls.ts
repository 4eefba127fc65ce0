/*
 * Maps each call of the old protocol to an operation, mostly the same ones that the new protocol
 * uses, so both act on one state of the machine. Paths and methods differ, and so do the places of
 * some arguments, for example `data.state` for the mode. `oldCallsOf` adds the model's own calls
 * last, so they replace common ones with the same key.
 */
import type { Machine } from './machine';
import {
  halt,
  machineInfo,
  pauseJob,
  peripheral,
  powerResume,
  progress,
  readConfigs,
  rename,
  runningStatus,
  takeStart,
  workingInfo,
  writeConfigs,
} from './operations';
import { command, type MachineCalls } from './request';
import { changeWifi, listInterfaces, listNetworks } from './wifi';

const CALIBRATION_FILE = 3;

const accept = command(() => ({}));
/**
 * Shared by the GET and the POST entry, so both methods stop the job in the same way.
 */
const stop = command((machine) => halt(machine, 'stop'));

/**
 * The method does not tell whether a call changes something: pausing and burning firmware are GETs
 * here. `command` marks those that do. For `powerResume` the second argument decides by request,
 * so `query` counts as reading and every other action as a command.
 */
const calls: MachineCalls = {
  'GET /device/machineInfo': (machine) => machineInfo(machine),
  'POST /device/machineInfo': command((machine, { data }) => rename(machine, data.deviceName)),
  'GET /device/runningStatus': (machine) => runningStatus(machine),
  'GET /device/workingInfo': (machine) => workingInfo(machine),
  'POST /device/modeSwitch': command((machine, { data }) => machine.setMode(data.state)),
  'POST /config/get': (machine, { data }) => readConfigs(machine, data.kv),
  'POST /config/set': command((machine, { data }) => writeConfigs(machine, data.kv)),
  'GET /alarm/getRecord': ({ alarms }) => ({ alarm: alarms }),
  'POST /time/sync': accept,
  'GET /system': ({ firmware }) => ({ package_version: firmware.version }),
  'GET /upgrade_version': command(({ firmware }) => firmware.prepare()),
  'POST /passthrough': command(({ accessories }, { data }) => accessories.pass(data)),
  'GET /parts': command(({ accessories }, { params }) => accessories.burn(params.filename)),
  'GET /partsProgress': ({ accessories }) => accessories.progress,
  'GET /net/get_ap_list': listNetworks,
  'POST /net/set_wifi': command((machine, { data }) => changeWifi(machine, data)),
  'GET /net/ifconfig': listInterfaces,
  'GET /peripheral/ext_purifier': (machine) => peripheral(machine, 'ext_purifier'),
  'GET /peripheral/gap': (machine) => peripheral(machine, 'gap'),
  'GET /peripheral/machine_lock': (machine) => peripheral(machine, 'machine_lock'),
  'POST /display/control': accept,
  'GET /file': ({ files }, { params }) => files.read(CALIBRATION_FILE, params.filename),

  'GET /processing/progress': (machine) => progress(machine),
  'GET /processing/powerResume': command(
    (machine, { params }) => powerResume(machine, params.action),
    ({ params }) => params.action !== 'query',
  ),
  'POST /processing/start': command((machine) => takeStart(machine)),
  'GET /processing/pause': command((machine) => pauseJob(machine)),
  'GET /processing/stop': stop,
  'POST /processing/stop': stop,
};

/** The HTTP port of the old protocol. Programs arrive by a call of their own: see old-protocol.ts. */
export const oldCallsOf = ({ ways }: Machine): MachineCalls => ({ ...calls, ...ways.calls?.old });
