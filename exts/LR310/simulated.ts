import type { Machine } from '@/sim/machines/machine';
import { prepareJob } from '@/sim/machines/operations';
import { command, type MachineCalls, MachineRefusal } from '@/sim/machines/request';
import type { MachineWays, SimulatedModel } from '@/sim/machines/simulated-model';

const configs = {
  enablePreheat: false,
  needPreheat: false,
  workingMode: 'NORMAL',
  homeAfterPowerOn: false,
  flameAlarm: true,
  gapCheck: true,
  gapCheckWithKey: false,
  beepEnable: true,
};

/** Jobs and frames arrive as files of this type. */
const JOB_FILE = 1;
/** A whole move of the head takes no longer than this. */
const MOVE_MS = 300;
/** Where the head stands after the power was switched on. */
const TOP_Z = 140;

const accept = command(() => ({}));

/** The head, which has to find its home before it knows how high it stands. */
function createHead(machine: Machine, switches: Record<string, boolean | number>) {
  let isHomed = false;
  let z = TOP_Z;
  let goal = TOP_Z;
  let moves = 0;
  let isMoving = false;
  const tell = (type: string) => machine.notice('STATUS_CONTROLLER', type, {});
  const wait = () => new Promise((resolve) => setTimeout(resolve, machine.times.headMove ?? MOVE_MS));

  function stop(): void {
    if (!isMoving) return;
    isMoving = false;
    moves++;
    z = (z + goal) / 2;
    tell('FOCUS_STOPED');
  }

  /** A new move stops the one before it. */
  async function goTo(target: number, finds: boolean): Promise<void> {
    stop();
    const move = ++moves;
    isMoving = true;
    goal = target;
    if (finds && !isHomed) {
      tell('AXIS_HOME_STARTED');
      await wait();
      if (move !== moves) return;
      if (switches.homeSwitchStuck) return stop();
      isHomed = true;
      tell('AXIS_HOME_FINISHED');
    }
    tell('FOCUS_STARTED');
    await wait();
    if (move !== moves) return;
    isMoving = false;
    z = target;
    machine.notice('LASER_HEAD', 'MODE_CHANGE', { z });
    tell('FOCUS_FINISHED');
  }

  return {
    ask({ action }: { action?: string }) {
      if (action === 'has_homed') return { state: Number(isHomed) };
      if (action === 'coord') return { value: z };
      throw new MachineRefusal(400, `no action ${action}`);
    },
    move({ action, z: target, autoHome }: Record<string, unknown>) {
      if (action !== 'goTo') throw new MachineRefusal(400, `no action ${action}`);
      if (!Number.isFinite(Number(target))) throw new MachineRefusal(400, 'no height');
      void goTo(Number(target), Number(autoHome) === 1);
      return {};
    },
    /** The user turns the focus by hand. */
    holdByHand: stop,
    /** The power is off: what moved stands still. */
    forget() {
      moves++;
      isMoving = false;
      isHomed = false;
    },
  };
}

export function sabloWays(machine: Machine): MachineWays {
  const switches = { homeSwitchStuck: false, focusButton: false, flame: false, moved: false };
  const head = createHead(machine, switches);
  const moveHead: MachineCalls[string] = command((_, { data }) => head.move(data));
  const alarm = (module: string) => machine.report({ level: 'warnning', module, type: 'ALARM' });
  return {
    info: { laserPower: [2, 10] },
    reach: 115,
    configs,
    switches,
    workInfo: ({ kind }) => (kind === 'frame' ? 'framing' : 'working'),
    onSwitch(name) {
      if (name === 'power') head.forget();
      if (name === 'focusButton') {
        machine.notice('BUTTON', switches.focusButton ? 'PRESS_DOWN' : 'PRESS_UP');
        if (switches.focusButton) head.holdByHand();
      }
      if (switches.flame && name === 'flame') {
        machine.job.stop();
        alarm('FIRE_RECOGNITION');
      }
      if (switches.moved && name === 'moved') {
        machine.job.stop();
        alarm('GYRO_SENSOR');
      }
    },
    calls: {
      new: {
        'GET /device/statistics': ({ statistics: { worktime, standbyTime, worktimes } }) => ({
          timeModeWorking: worktime,
          timeSystemWork: standbyTime,
          numOnlineWorking: worktimes,
          numOfflineWorking: 0,
        }),
        'GET /laser-head/focus/parameter': (_, { data }) => head.ask(data ?? {}),
        'PUT /laser-head/focus/parameter': accept,
        'POST /laser-head/focus/control': moveHead,
        'PUT /processing/upload/config': command((_, { data }) => {
          const isFrame = data.gcodeType === 'frame';
          const name = isFrame ? 'tmpFrame.gcode' : 'tmp.gcode';
          return prepareJob(machine, machine.files.path(JOB_FILE, name), data);
        }),
      },
    },
    topics: {
      LASER_HEAD: '/laser_head/value',
      GYRO_SENSOR: '/gyro/alarm',
      FIRE_RECOGNITION: '/fire/alarm',
    },
  };
}

export const simulated: SimulatedModel[] = [
  {
    name: 'Sablo',
    deviceCode: 'QB7',
    sn: 'LR310SIM0008',
    cloudId: '880008',
    firmware: '40.51.021.00.ht1',
    protocol: 'new',
    createWays: sabloWays,
  },
];
