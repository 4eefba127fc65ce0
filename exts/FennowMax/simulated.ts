/*
 * Simulates a laser machine that answers two protocols from one state. `fennowWays` creates the
 * switches, the head and the chosen tool for one machine, and the calls of both protocols lead to
 * the same parts and the same head, so a change made through one shows in the other. Requests that
 * move the head take time and can fail with the power, while homing answers at once and tells its
 * end by notices. Uploaded programs go to the simulator's job, whose reports in turn move the
 * head.
 */
import { sleep } from '@/common/timing';
import type { Machine, Report } from '@/sim/machines/machine';
import { prepareJob, readConfigs } from '@/sim/machines/operations';
import { command, type MachineCall, type MachineCalls, MachineRefusal } from '@/sim/machines/request';
import type { MachineWays, SimulatedModel } from '@/sim/machines/simulated-model';
import { readMoves } from '@/sim/phone/kit/program-reader';

const configs = {
  workingMode: 'NORMAL',
  gapCheck: true,
  beepEnable: true,
  flameLevelHLSelect: 1,
  flameLevel1ValueL: 0,
  flameLevel1ValueH: 0,
  fillLightBrightness: 128,
  airassistCut: 3,
  airassistGrave: 1,
  EXTPurifierTimeout: 30,
  purifierSpeed: 200,
  photoCalibrationValue: '',
  drivingLaser5WSN: '',
  drivingLaser10WSN: '',
  drivingLaser20WSN: '',
};

/** Jobs and frames arrive as files of this type. */
const JOB_FILE = 1;
/** The side of the bed in mm, and how far the head gets beyond it. */
const BED = 300;
/**
 * With a bed of 300 this allows X and Y from -30 to 330.
 */
const REACH = 30;
/** A whole move of the head takes no longer than this, unless the machine's times say otherwise. */
const MOVE_MS = 200;
/** From the probe's zero to the bed, in mm. */
const PROBE_ZERO = 6.83;
/** The power of the heads in watts, by their codes. */
const watts: Record<number, number> = { 1: 5, 2: 10, 3: 20 };

/** The first firmware uses one call for moving the head and for asking about it. */
const isHeadQuestion = ({ action }: Body) =>
  ['is_homeing', 'getResetInterrupt', 'get_coord'].includes(String(action));

const onOff = (isOn: unknown) => (isOn ? 'on' : 'off');

/**
 * One shape for the data of all parts. Which fields are filled depends on the action, so each is
 * optional.
 */
interface Body {
  action?: string;
  type?: string;
  offset?: string;
  x?: number;
  y?: number;
  z?: number;
}

/** The head, what it stands over and what it knows of itself. */
function createHead(machine: Machine, switches: Record<string, boolean | number>) {
  const place = { X: 0, Y: 0, Z: 0 };
  // The keys are the type and the number of the place, as `calibration` puts them together.
  const offsets: Record<string, string> = { 'Zcontrol 1': 'X0Y0Z0', 'Zcontrol 2': 'X0Y0Z12' };
  let isHoming = false;
  // Set by an interrupted or powerless homing, and cleared by nothing but a homing that succeeds.
  let mustHome = false;

  /** Answers whether the head has arrived: without power it stands still. */
  async function arrives(): Promise<boolean> {
    // The count from before the move is kept: if it differs afterwards, the power failed on the
    // way, even if it is back by now.
    const { outages } = machine;
    await sleep(machine.times.headMove ?? MOVE_MS);
    return machine.outages === outages;
  }

  // Nobody waits for this; the app learns the outcome from the notices or by asking. A homing that
  // loses its power sends no closing notice.
  async function home(): Promise<void> {
    isHoming = true;
    machine.notice('STATUS_CONTROLLER', 'AXIS_HOME_STARTED');
    const isThere = await arrives();
    isHoming = false;
    // An earlier need to home stays, even if this attempt is cut short.
    mustHome ||= !isThere;
    if (!isThere) return;
    // The lid is looked at when the head arrives, so opening it during the homing interrupts as
    // well.
    if (machine.switches.lidOpen) return interrupt('GAP OPEN');
    mustHome = false;
    Object.assign(place, { X: 0, Y: 0, Z: 0 });
    machine.notice('STATUS_CONTROLLER', 'AXIS_HOME_FINISHED');
  }

  function interrupt(cause: string): void {
    mustHome = true;
    machine.notice('MOTOR_HOME', 'FIND_EXCEPTION', cause);
  }

  // Answers after the move has ended. The place changes only when the whole target is allowed; a
  // refused move leaves the head where it was.
  async function go({ action, x, y, z }: Body): Promise<object> {
    const isRelative = action === 'relative_motion';
    if (!(await arrives())) throw new MachineRefusal(503, 'lost with the power');
    // Axes that the request leaves out keep their place. A 0 is a real target and stays in.
    const way = Object.entries({ X: x, Y: y, Z: z }).filter(([, value]) => value !== undefined);
    // At X 100 a relative `x` of -5 gives the target 95; otherwise -5 is itself the target.
    const target = way.map(
      ([axis, value]) => [axis, value! + (isRelative ? place[axis as 'X'] : 0)] as const,
    );
    // Negated as a whole, so that a value that is not a number is refused too. X 331 is refused as
    // "X331"; Z has no limit here.
    const stop = target.find(([axis, value]) => axis !== 'Z' && !(value >= -REACH && value <= BED + REACH));
    if (stop) throw new MachineRefusal(422, `the head has run against its stop at ${stop.join('')}`);
    Object.assign(place, Object.fromEntries(target));
    machine.notice('LASER_HEAD', 'MODE_REPORT', { X: place.X, Y: place.Y });
    return {};
  }

  /** A program leaves the head where it ends or is stopped. */
  function follow({ type }: Report): void {
    // Other reports leave the head's known place alone.
    if (type !== 'WORK_FINISHED' && type !== 'WORK_STOPED') return;
    const moves = [...readMoves(machine.program?.motion ?? '')];
    // Of 10 moves, a stop at progress 0.5 takes the one with index 5. At progress 1 the index 10
    // is past the end, so the last move counts. A program without moves changes nothing.
    const last = moves[Math.floor(moves.length * machine.job.progress)] ?? moves.at(-1);
    if (last) Object.assign(place, { X: last.to.X, Y: last.to.Y });
  }
  machine.on('report', follow);

  return {
    interrupt,
    // Answers at once, even while the head moves. A missing or unknown action is refused.
    ask({ action }: Body = {}) {
      if (action === 'is_homeing') return { state: Number(isHoming) };
      if (action === 'getResetInterrupt') return { resetinterrupt: mustHome };
      if (action === 'get_coord') return { z: place.Z };
      throw new MachineRefusal(400, `no action ${action}`);
    },
    move(body: Body) {
      // Homing is started and answered straight away; any other action is treated as a move, and
      // its answer waits for the arrival.
      if (body.action !== 'go_home') return go(body);
      void home();
      return {};
    },
    position: () => ({ X: place.X, Y: place.Y }),
    /** The probe counts tenths of a millimetre. */
    measure: () => ({ value: (Number(switches.thickness) + PROBE_ZERO) * 10 }),
    slots: () => ({
      driving: switches.head,
      drived: 0,
      drivingLock: Number(switches.headLocked),
      drivingError: 0,
    }),
    // Anything but the two questions is a write. To read, `offset` is just the number of the
    // place; to write, it begins with it: "R1X2" of type "Zcontrol" is kept whole under "Zcontrol
    // 1", where a read with offset "1" finds it.
    calibration({ action, type = '', offset = '' }: Body = {}) {
      if (action === 'getSN') return { sn: switches.head ? `HEAD-${switches.head}` : '' };
      if (action === 'get') return { value: offsets[`${type} ${offset}`] ?? '' };
      const [, place = ''] = /^R(\d)/.exec(offset) ?? [];
      offsets[`${type} ${place}`] = offset;
      return { success: true };
    },
  };
}

/** Frames run at once; jobs wait for the button. */
function takeProgram(
  machine: Machine,
  fileName: string,
  { gcodeType, taskId = '' }: Record<string, unknown>,
  isFrame: boolean,
): Promise<void> {
  // `isFrame` decides about the start, but the loop follows the `gcodeType` of the request. A
  // frame in a task archive that does not name that type starts by itself and goes round once.
  return prepareJob(machine, machine.files.path(JOB_FILE, fileName), {
    gcodeType: isFrame ? 'frame' : 'processing',
    autoStart: isFrame ? 1 : 0,
    // Older firmware goes round once.
    loopPrint: gcodeType === 'frame' ? 1 : 0,
    taskId: String(taskId),
  });
}

/** The machine moves its red cross to the place that it is told. The laser burns this far to the right of it, in mm. */
const BESIDE_CROSS = { x: 29, y: 0 };

/**
 * The state lives in this closure, so each simulated machine has its own. The parts read the
 * switches when they are asked, and need no telling when one changes.
 */
function fennowWays(machine: Machine): MachineWays {
  const switches = {
    head: 2,
    headLocked: true,
    baseboard: true,
    riser: false,
    smokeFan: true,
    airAssist: true,
    tilted: false,
    thickness: 3,
    flame: false,
  };
  const head = createHead(machine, switches);
  // Kept from one request to the next: the tool is chosen first, and the upload that follows looks
  // at it.
  let tool = 'Laser';

  /** By the type of the part, as both protocols know it. */
  const parts: Record<string, (data?: Body) => object> = {
    workhead_ID: head.slots,
    workhead_ZHeight: head.measure,
    position: head.position,
    crossred_Offset: head.calibration,
    // "on" means that the lid is closed.
    gap: () => ({ state: onOff(!machine.switches.lidOpen) }),
    machine_lock: () => ({ state: onOff(machine.switches.keyInserted) }),
    drawer: () => ({ state: onOff(switches.baseboard) }),
    heighten: () => ({ state: onOff(switches.riser), door: 'on' }),
    smoking_fan: () => ({ exist: switches.smokeFan }),
    ext_purifier: () => ({ state: onOff(machine.accessories.isPurifierLinked) }),
    airassist: () => ({ state: onOff(switches.airAssist) }),
    attitude: () => ({ attitudeState: Number(switches.tilted) }),
    Z_ntc_temp: () => ({ value: 30 }),
    calibrate_area: () => ({}),
  };
  // Both protocols end here; a type that is not in the table is refused with 404.
  const part = (type: unknown, data?: Body) => {
    const ask = parts[String(type)];
    if (!ask) throw new MachineRefusal(404, `no part ${type}`);
    return ask(data);
  };
  // In the new protocol the type comes as a parameter; in the old one it is part of the path.
  const askPart: MachineCall = (_, { params, data }) => part(params.type, data);
  const chooseTool = command((_, { params }) => {
    tool = String(params.type);
    return {};
  });
  /** The report says so if a running job has lost the part. */
  const tellPart = (module: string, type: string) => {
    // Taking out the baseboard during a running job sends "not work"; putting it back, or taking
    // it out with no job running, sends an empty text.
    const isLoss = machine.job.phase === 'running' && ['OPEN', 'DISCONNECT'].includes(type);
    machine.notice(module, type, isLoss ? 'not work' : '');
  };
  const statistics = () => ({
    timeModeWorking: machine.statistics.worktime,
    timeSystemWork: machine.statistics.standbyTime,
    numOnlineWorking: machine.statistics.worktimes,
    numOfflineWorking: 0,
  });

  // The old protocol has a path for each part, made from the same table, so a new part appears in
  // both. Questions and writes share the POST path, and the second function tells them apart.
  const oldParts: MachineCalls = Object.fromEntries(
    Object.keys(parts).flatMap((type) => [
      [
        `POST /peripheral/${type}`,
        command(
          (_, { data }) => part(type, data),
          ({ data }) => data.action === 'write',
        ),
      ] satisfies [string, MachineCall],
      [`GET /peripheral/${type}`, () => part(type)] satisfies [string, MachineCall],
    ]),
  );

  return {
    info: {
      // A getter, so that changing the head changes the power: code 2 gives 10 W, no head or an
      // unknown code 0.
      get laserPower() {
        return watts[switches.head] ?? 0;
      },
    },
    configs,
    switches,
    beamShift: () => ({ blue: BESIDE_CROSS, second: BESIDE_CROSS }),
    // Runs after the switch has changed: the values read here are the new ones.
    onSwitch(name) {
      if (name === 'head') machine.notice('LASER_HEAD', 'VALUE_CHANGE', 'driving');
      if (name === 'headLocked') {
        machine.notice('LASER_HEAD', 'VALUE_CHANGE', switches.headLocked ? 'drivingLock' : 'drivingUnLock');
      }
      if (name === 'baseboard') tellPart('DRAWER', switches.baseboard ? 'CLOSE' : 'OPEN');
      if (name === 'riser') tellPart('US_HEIGHT', switches.riser ? 'CONNECT' : 'DISCONNECT');
      if (name === 'smokeFan') tellPart('SMOKING_FAN', switches.smokeFan ? 'CONNECT' : 'DISCONNECT');
      // Only the start of a flame does something. The job is stopped first, then the alarm is
      // reported.
      if (name === 'flame' && switches.flame) {
        machine.job.stop();
        machine.report({ level: 'warnning', module: 'FIRE_RECOGNITION', type: 'FIND_EXCEPTION', info: '2' });
      }
    },
    calls: {
      new: {
        'GET /device/statistics': statistics,
        'GET /peripheral/param': askPart,
        'PUT /peripheral/param': command(askPart),
        'GET /laser-head/parameter': (_, { data }) => head.ask(data),
        'PUT /laser-head/parameter': command((_, { data }) => head.move(data)),
        'PUT /processing/printToolType': chooseTool,
        'PUT /processing/upload/config': command((_, { params }) => {
          // Decides the name of the file. An archive with the tool "Frame" keeps the name of a
          // job, yet starts at once.
          const isFrame = params.gcodeType === 'frame';
          return takeProgram(
            machine,
            isFrame ? 'tmpFrame.gcode' : 'tmp.gcode',
            params,
            // A task archive names its own tool.
            isFrame || (tool === 'Frame' && 'zip' in params),
          );
        }),
        'POST /cnc/cmd': command(() => ({})),
      },
      old: {
        ...oldParts,
        'GET /device/workingInfo': statistics,
        'POST /config/get': (_, { data }) => readConfigs(machine, data.kv),
        'POST /peripheral/laser_head': command(
          (_, { data }) => (isHeadQuestion(data) ? head.ask(data) : head.move(data)),
          ({ data }) => !isHeadQuestion(data),
        ),
        'GET /setprintToolType': chooseTool,
      },
    },
    topics: {
      LASER_HEAD: '/laser_head/value',
      GYRO_SENSOR: '/gyro/alarm',
      FIRE_RECOGNITION: '/fire/alarm',
      DRAWER: '/drawer/status',
      US_HEIGHT: '/heighten/status',
      MOTOR_HOME: '/motor/home',
    },
  };
}

const fennowMax = { deviceCode: 'HN690', protocol: 'new', createWays: fennowWays } as const;

/**
 * The two differ in name, serial number, cloud id and firmware, and behave by the same ways.
 */
export const simulated: SimulatedModel[] = [
  {
    ...fennowMax,
    name: 'Fennow Max',
    sn: 'HN690SIM0020',
    cloudId: '880020',
    firmware: '40.41.018.2020.01.ht4',
  },
  {
    ...fennowMax,
    name: 'Fennow Max (old firmware)',
    sn: 'HN690SIM0021',
    cloudId: '880021',
    firmware: '40.41.008.2020.01.ht1',
  },
];
