/*
 * Simulates the behaviour of one Gavro behind the requests that the app sends. The function takes
 * the shared machine and returns its settings, switches, calibration files, request handlers and
 * hooks, which work on the same closure variables. Requests for slow work are checked first, then
 * answered, while the work goes on in the background and reports its end through a notice. A job
 * passes through two requests: its parameters load and check the program, then a control action
 * starts, pauses or cancels it. Pictures are drawn from the current switches, head position and
 * burnt program.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { sleep } from '@/common/timing';
import { encodePng } from '../../phone/kit/png';
import { readMoves } from '../../phone/kit/program-reader';
import type { Machine } from '../machine';
import {
  assertFree,
  carryOut,
  halt,
  machineInfo,
  pauseJob,
  readConfigs,
  rename,
  takeStart,
  writeConfigs,
} from '../operations';
import { command, type MachineCalls, MachineRefusal } from '../request';
import type { MachineWays } from '../simulated-model';
import { photographBed } from './bed-picture';
import { gavroFrame } from './frames';
import { gavroHeads } from './heads';
import { BED, farOptics, nearOptics } from './optics';
import { marksOf, readPrintProgram } from './print-job';

const JOB_FILE = 1;
const PICTURE = 5;
const NO_SUCH_FILE = -7;
/** A whole move takes no longer than this, unless the machine's times say otherwise. */
const MOVE_MS = 120;
/** How long the machine takes to recognise a new head. */
const RECOGNISE_MS = 1500;
/** How far the measuring tip moves down to the empty bed. */
const TIP_MM = 31.5;
/**
 * With the cap on an inkjet head, the tip meets it this much earlier, so the measured distance
 * shrinks by as much.
 */
const CAP_MM = 9.3;
/** A head gets a little further than it works, in mm. */
const MARGIN = 5;
/** The near camera hangs beside the head. */
const CAMERA = { x: 74.2, y: -1.5 };
const UNCALIBRATED = { cx: 0, cy: 0, fx: 0, fy: 0 };

const configs = {
  beepEnable: true,
  autoDectect: true,
  laserCleanTipEnable: true,
  slantEnable: false,
  flameSensitivity: 1,
  smokeFanTimeout: 60,
  smokeFanBitmapSpeed: 750,
  smokeFanEngraveSpeed: 500,
  smokeFanCuttingSpeed: 800,
  airPumpSpeedEngrave: 300,
  airPumpSpeedCutting: 600,
  fillLightBrightness: 0,
};

/**
 * For requests that change nothing here: the app gets its success and no state is touched.
 */
const accept = command(() => ({}));

/**
 * Heating and running look the same to the app. The idle phase has no entry because state()
 * answers it before it looks here. The names must match those that frames.ts gives to the reports,
 * or polling and pushed states would disagree.
 */
const workStates = {
  ready: 'WorkReady',
  heating: 'WorkPlay',
  running: 'WorkPlay',
  paused: 'WorkPause',
  done: 'finish',
};

/** The parameters that come with a job's file. */
interface JobParameter {
  taskID: string;
  filename: string;
  type: 'PROCESS' | 'FRAME';
  workhead: string;
}

export function gavroWays(machine: Machine): MachineWays {
  const { job, files, firmware } = machine;
  const moveMs = machine.times.headMove ?? MOVE_MS;
  files.missingFileCode = NO_SUCH_FILE;
  // Handlers read these at the time of each request, so a changed switch takes effect without
  // further wiring; onSwitch adds only the side effects. The module is an index into gavroHeads: 1
  // is the 10 W blue laser, 5 the printer, 0 an empty holder.
  const switches = {
    module: 1,
    palletMissing: false,
    thickness: 3,
    laserHot: false,
    ringCovered: false,
    inkCapOn: false,
    cartridgeMissing: false,
    ink: 80,
    flame: false,
    zAxisStuck: false,
    namesNoTask: false,
  };
  const position = { x: 0, y: 0, z: 0 };
  const busy = { moving: false, homing: false, recognising: false, measuring: false, vibrating: false };
  let isTipDown = false;
  let vibration: ReturnType<typeof setTimeout> | undefined;
  // Brightness by camera name. A camera whose light is at 0 takes no picture.
  const lights: Record<string, number> = { near: 0, far: 0 };
  let aimingLaser = false;
  let isCalibrating = false;
  /** The camera whose live picture the machine sends. */
  let live = '';
  let pictures = 0;

  const tell = (path: string, info: unknown) => machine.notice(`/v1/${path}`, '', info);
  const head = () => gavroHeads[switches.module];
  // While a new head is being recognised, its real type stays hidden, though head() already
  // returns it. An empty holder gets an answer of the same shape as a known head.
  const headInfo = () => {
    if (busy.recognising) return { type: 'RECOGNIZE', sn: '' };
    const { type = '', sn = '', manufacture = '' } = head() ?? {};
    return { type, sn, manufacture, direction: 'front' };
  };

  // The order of the checks matters: an upgrade hides everything else, and measuring shows only
  // while no job is there. A frame counts as WorkReady even while it runs, since the machine is
  // then still waiting for the real job, just as gavroFrame reports it.
  function state(): string {
    if (firmware.isBurning) return 'Upgrade';
    if (job.phase === 'idle') return busy.measuring ? 'Measure' : 'Idle';
    if (job.current?.kind === 'frame') return 'WorkReady';
    return workStates[job.phase];
  }

  /** The head does one thing at a time, and doesn't move while a hand may be below it. */
  function assertMovable(): void {
    if (busy.moving || busy.homing) throw new MachineRefusal(500, 'still moving');
    if (isTipDown) throw new MachineRefusal(422, 'the tip is dragged over the material');
    if (job.isBusy) throw new MachineRefusal(503, 'device is working');
    if (machine.switches.lidOpen) throw new MachineRefusal(409, 'the lid is open');
  }

  // The margin applies to x and y but not to z. The 10 W laser reaches 426 mm, so x may run from
  // -5 to 431, while z must stay within 0 and 31.5. An empty holder is bounded by the bed. A
  // missing coordinate fails its comparison and is refused too.
  function assertInReach({ x, y, z }: typeof position): void {
    const [right, bottom] = head()?.reach ?? [BED.width, BED.height];
    const isInReach = (place: number, end: number) => place >= -MARGIN && place <= end + MARGIN;
    if (isInReach(x, right) && isInReach(y, bottom) && z >= 0 && z <= TIP_MM) return;
    throw new MachineRefusal(422, `the head has run against its stop on the way to ${x}, ${y}, ${z}`);
  }

  // Moves: each is answered at once and reported at its end.

  async function move(
    kind: 'moving' | 'homing',
    target: Partial<typeof position>,
    report: string,
    info: object,
  ) {
    // Set before the first await, so that a request arriving right after the answer already meets
    // a busy head in assertMovable.
    busy[kind] = true;
    if (kind === 'homing') tell('project/device/go-home/start', {});
    await sleep(moveMs);
    // The position jumps at the end of the wait; until then the coordinate request still gives the
    // old place. Axes absent from the target keep their value.
    Object.assign(position, target);
    busy[kind] = false;
    tell(report, info);
  }

  // Runs after its request has been answered; the result comes only as a notice. While the tip is
  // down, assertMovable refuses moves.
  async function measure() {
    isTipDown = true;
    await sleep(moveMs);
    isTipDown = false;
    const cap = head()?.workhead === 'INKJET' && switches.inkCapOn ? CAP_MM : 0;
    // The distance is what the tip travels before it touches something. With 3 mm of material a
    // laser gives 31.5 - 3 = 28.5, and a capped inkjet head 31.5 - 3 - 9.3 = 19.2. Material higher
    // than the tip's way gives 0, as does a stuck axis.
    const distance = switches.zAxisStuck ? 0 : Math.max(0, TIP_MM - switches.thickness - cap);
    tell('project/device/measure', { info: { code: 0, distance } });
  }

  // Jobs.

  async function readProgram(filename: string): Promise<string> {
    const content = await readFile(files.path(JOB_FILE, filename));
    // Inkjet jobs come as an archive and laser jobs as plain text; the ending of the name decides.
    const motion = filename.endsWith('.zip') ? readPrintProgram(content) : content.toString('utf8');
    // The whole program is checked against the reach of the head now in the holder before a job is
    // made of it. A move to x = 420 passes with a blue laser (426 + 5) but is refused with the
    // printer (406 + 5).
    for (const { to } of readMoves(motion)) assertInReach({ x: to.X, y: to.Y, z: 0 });
    return motion;
  }

  // A frame starts at once, repeats and carries no task id. A processing job is only prepared and
  // waits for the START action; it needs the very head for which it was made.
  function takeJob({ taskID, type, workhead }: JobParameter, motion: string): void {
    // Checked again although the request began with it, because reading the file took time in
    // which the machine may have become occupied.
    assertFree(machine);
    machine.program = { motion };
    if (type === 'FRAME') {
      job.prepare({ kind: 'frame', loops: true });
      job.start();
    } else {
      if (workhead !== head()?.workhead) throw new MachineRefusal(409, `no ${workhead} in the holder`);
      job.prepare({ kind: 'processing', taskId: taskID });
      // Keeps the task id among the settings, or an empty one when the switch makes the machine
      // withhold it. The frames and the running status follow the same switch.
      writeConfigs(machine, { taskId: switches.namesNoTask ? '' : taskID });
    }
  }

  const parameter = command(async (_, { data }: { data: JobParameter }) => {
    assertFree(machine);
    // Measuring blocks a new job as well, so the app has to leave the measuring mode before it
    // sends one.
    if (job.isBusy || busy.measuring) throw new MachineRefusal(503, 'device is busy');
    await files.size(files.path(JOB_FILE, data.filename));
    // The next program may have the same name.
    const motion = await readProgram(data.filename);
    return carryOut(machine, () => takeJob(data, motion), true);
  });

  const control = command(async (_, { params }) => {
    // Starting and resuming take the same way; an action outside the four names is refused with
    // 400.
    if (params.action === 'START' || params.action === 'RESUME') await takeStart(machine);
    else if (params.action === 'PAUSE') pauseJob(machine);
    else if (params.action === 'CANCEL') halt(machine, 'stop');
    else throw new MachineRefusal(400, `no action ${params.action}`);
    return {};
  });

  // Cameras.

  async function snap(camera: unknown): Promise<{ filename: string }> {
    // A name that no light was ever set for is refused in the same way as a light that is off.
    if (!lights[String(camera)]) throw new MachineRefusal(409, `no light for the ${camera} camera`);
    const isFar = camera === 'far';
    const { burnt } = machine;
    // Only the far camera gets rings. Covering one drops the first in the list, which is the top
    // left.
    const rings = isFar ? farOptics.rings.slice(switches.ringCovered ? 1 : 0) : [];
    const { thickness } = switches;
    // While the burnt job is still the current one, its live progress decides how much is drawn,
    // so a picture in mid-job shows a part of the lines. Afterwards the progress kept with the
    // burnt program counts.
    const marks = burnt
      ? marksOf(burnt.motion, job.current === burnt.job ? job.progress : burnt.progress)
      : [];
    // The far camera looks at the middle of the bed, the near one travels with the head: with the
    // head at (100, 100) it looks at (174.2, 98.5).
    const above = isFar
      ? { x: BED.width / 2, y: BED.height / 2 }
      : { x: position.x + CAMERA.x, y: position.y + CAMERA.y };
    const picture = photographBed(isFar ? farOptics : nearOptics, above, { thickness, marks, rings });
    // One counter serves both cameras, and its last digit names the file. The tenth picture ends
    // in _0 and the eleventh in _1 again, so names repeat and old files get overwritten.
    const filename = `${camera}_${++pictures % 10}.jpg`;
    await writeFile(files.path(PICTURE, filename), await encodePng(picture));
    return { filename };
  }

  const calls: MachineCalls = {
    'PUT /platform/device/machine-info': accept,
    'PUT /platform/device/machine-info/name': command((_, { data }) => rename(machine, data.deviceName)),
    'GET /project/process/statistics': ({ statistics: { worktime, standbyTime, worktimes } }) => ({
      standbyTime,
      totalTime: worktime,
      singleTime: Math.round(job.elapsed / 1000),
      count: worktimes,
    }),
    'GET /project/running/status': () => ({
      state: state(),
      motion_status: busy.moving,
      homing_status: busy.homing,
      taskId: switches.namesNoTask ? undefined : job.current?.taskId,
    }),
    'GET /platform/device/config': (_, { data }) => readConfigs(machine, data.kv),
    'PUT /platform/device/config': command((_, { data }) => writeConfigs(machine, data)),
    'POST /platform/device/state/sync': () => tell('platform/device/state', { mode: state() }) ?? {},
    'POST /platform/device/upgrade': command(({ firmware: own }, { data }) => own.burn(data.filename)),
    'GET /device/operate-log': () => ({ list: [] }),
    'GET /project/error-tracking/data': () => ({ errors: [] }),
    'POST /platform/log': () => ({ info: { filename: 'device.log' } }),

    'PUT /project/peripheral/fill-light': command((_, { params, data }) => {
      // Changes the named light only; the other keeps its brightness.
      Object.assign(lights, { [String(params.name)]: data.brightness });
      return {};
    }),
    'POST /project/peripheral/airPump-control': accept,
    'POST /project/peripheral/smokeFan-control': accept,
    'GET /project/peripheral/lid': () => ({ state: machine.switches.lidOpen }),
    'GET /project/peripheral/pallet': () => ({ state: switches.palletMissing }),
    'GET /project/laser-head/info': headInfo,
    'POST /project/laser-head/fan-control': accept,
    'GET /project/laser-head/get-temp': () => ({ temp: switches.laserHot ? 55.2 : 30.4 }),
    'GET /project/ntc/temperature': () => ({ topTemp: 31, fanTemp: 28 }),
    'POST /project/laser-head/weak-laser': command((_, { data }) => {
      aimingLaser = data.enable;
      return {};
    }),
    'POST /project/laser-head/cleaning': accept,
    'POST /project/laser-head/touch-cleaning': accept,
    'POST /camera/fire-record': accept,

    'POST /project/calibration/control': command((_, { data }) => {
      isCalibrating = data.enable;
      return {};
    }),
    'POST /project/measure/control': command((_, { data }) => {
      // Switched before the notice, since state() reads it: an idle machine then reports Measure,
      // and Idle once the mode is left.
      busy.measuring = data.enable;
      tell('platform/device/state', { mode: state() });
      return {};
    }),
    'POST /project/measure/execute': command(() => {
      if (!busy.measuring) throw new MachineRefusal(409, 'not in the measuring mode');
      // Not awaited, so the app gets its answer before the tip has come up.
      void measure();
    }),
    'POST /project/control/absolute-move': command((_, { data }) => {
      // Both checks come before the move begins, so a refused request leaves position and busy
      // flags as they were.
      assertMovable();
      assertInReach(data.coor);
      void move('moving', data.coor, 'project/device/move/finish', {});
    }),
    'GET /project/device/coordinate': () => ({ ...position }),
    'POST /project/control/home': command((_, { params }) => {
      assertMovable();
      // Homing the Z axis moves only the height and leaves x and y alone.
      const target = params.axis === 'Z' ? { z: 0 } : { x: 0, y: 0, z: 0 };
      void move('homing', target, 'project/device/go-home/result', { result: 'success' });
    }),
    'POST /project/calibration/vibration': command((_, { data }) => {
      // A new start replaces a vibration still running, and a stop cancels it without a result. An
      // undisturbed one reports after ten moves' time, 1200 ms by default.
      clearTimeout(vibration);
      busy.vibrating = data.action === 'start';
      if (!busy.vibrating) return {};
      vibration = setTimeout(() => {
        busy.vibrating = false;
        tell('project/vibration/result', { info: { code: 0 } });
      }, 10 * moveMs);
      return {};
    }),
    'POST /project/calibration/gyro': accept,
    'POST /project/control/automation': accept,

    'PUT /project/process/parameter': parameter,
    'POST /project/device/control': control,

    'GET /project/inkjet/info': () => {
      if (head()?.workhead !== 'INKJET') throw new MachineRefusal(404, 'no inkjet head');
      return { Calibrated: true, SN: 'INKSIM', Version: '1.0.3', TonerSN: 'TONERSIM' };
    },
    'GET /project/inkjet/ink-volume': () => ({ C: switches.ink, M: 64.5, Y: 71, K: 52 }),
    'GET /project/inkjet/ink-status': () => ({ status: Number(!switches.cartridgeMissing) }),
    'GET /project/inkjet/cap-status': () => ({ status: Number(!switches.inkCapOn) }),
    'POST /project/inkjet/clean': accept,
    'GET /project/inkjet/params': () => ({ params: '' }),

    'POST /platform/camera/snap': command((_, { params }) => snap(params.name)),
    'POST /platform/camera/live': command((_, { params }) => {
      live = params.action === 'start' ? String(params.name) : '';
      return {};
    }),
    'GET /platform/camera/calibration/params': (_, { params }) => {
      // The pinhole values follow from the optics: for the far camera a focal length of 5.6 and a
      // centre at (1296, 972). An unknown camera gets an empty answer.
      const optics = { far: farOptics, near: nearOptics }[String(params.name)];
      if (!optics) return {};
      const { width, height, scale } = optics;
      const value = { ...UNCALIBRATED, fx: scale, fy: scale, cx: width / 2, cy: height / 2 };
      return { value: JSON.stringify({ ...value, image_width: width, image_height: height, k1: 0, p1: 0 }) };
    },
  };

  const calibration = JSON.stringify({
    maxZVDistance: TIP_MM,
    touch_offset_x: 12.5,
    touch_offset_y: -3.2,
  });
  const cameraFiles = (folder: string) => ({
    [`3/${folder}/global_calib.json`]: JSON.stringify(farOptics),
    [`3/${folder}/local_calib.json`]: JSON.stringify(nearOptics),
    [`3/${folder}/calib.json`]: calibration,
    [`3/${folder}/calib_md5.json`]: JSON.stringify({ calib: 'c0ffee' }),
  });
  // The same four files lie under DEFAULT and under each head's serial number, so the calibration
  // can be found whichever head is in. The empty holder has no serial number and drops out.
  const folders = ['DEFAULT', ...gavroHeads.flatMap((known) => known?.sn ?? [])];

  return {
    configs,
    switches,
    files: Object.assign({}, ...folders.map(cameraFiles)),
    calls: { new: calls },
    frameOf: (report) => gavroFrame(report, !switches.namesNoTask),
    status: () => ({
      state: state(),
      isMoving: busy.moving || busy.homing || busy.vibrating,
      aimingLaser,
      lights,
      position,
      isCalibrating,
      live,
    }),
    lastReports: () => ({
      '/v1/platform/device/machine-info': machineInfo(machine),
      '/v1/platform/device/state': { mode: state() },
      '/v1/project/laser-head/info': headInfo(),
      '/v1/project/peripheral/lid': { state: machine.switches.lidOpen },
      '/v1/project/peripheral/pallet': { state: switches.palletMissing },
    }),
    onSwitch(name) {
      // Switching the power forgets the lights, the modes and a pending vibration result, so
      // nothing of the former session shows in the next status.
      if (name === 'power') {
        clearTimeout(vibration);
        Object.assign(busy, { moving: false, homing: false, measuring: false, vibrating: false });
        Object.assign(lights, { near: 0, far: 0 });
        aimingLaser = false;
        isCalibrating = false;
        live = '';
      }
      if (name === 'module') {
        // Set before the notice, so that this first report says RECOGNIZE. No second report
        // follows after 1.5 s; the app learns the new type when it asks again. The timer is
        // unreferenced and keeps no process alive.
        busy.recognising = true;
        tell('project/laser-head/info', headInfo());
        setTimeout(() => {
          busy.recognising = false;
        }, RECOGNISE_MS).unref();
        const isInkjet = head()?.workhead === 'INKJET';
        tell('project/inkjet/report', { type: isInkjet ? 'CONNECT' : 'DISCONNECT' });
      }
      if (name === 'cartridgeMissing') {
        const type = switches.cartridgeMissing ? 'INKJET_DISCONNECT' : 'INKJET_CONNECT';
        tell('project/inkjet/report', { type });
      }
      if (name === 'flame' && switches.flame) {
        // The job pauses before the alarm goes out. Clearing the switch neither resumes the job
        // nor sends anything.
        if (job.phase === 'running') job.pause();
        tell('platform/device/alarm', [{ info: { code: 1001, message: 'flame' }, level: 'ERROR' }]);
      }
      // An open lid pauses a laser job but lets an inkjet job go on.
      const isLaser = head()?.workhead !== 'INKJET';
      if (name === 'lidOpen' && machine.switches.lidOpen && isLaser && job.phase === 'running') job.pause();
    },
  };
}
