/*
 * Describes a laser with a red and a blue light to the simulator: its configuration, its reach,
 * its reaction to switches and its answers to calls. The lights and the head are built once per
 * machine and shared by everything that is returned, so what a call changes in them shows in the
 * light, height and phase reported later. The new and the old set of calls differ in their paths
 * but lead largely to the same handlers.
 */
import type { LaserBed } from '@/sim/machines/laser-bed';
import { laserOptics } from '@/sim/machines/laser-camera';
import { LaserHead } from '@/sim/machines/laser-head';
import { LaserLights } from '@/sim/machines/laser-lights';
import type { Machine } from '@/sim/machines/machine';
import { command, type MachineCalls } from '@/sim/machines/request';
import type { MachineWays } from '@/sim/machines/simulated-model';

/**
 * laserWays hands out this very object and no copy, so a write into it would reach each machine
 * built here.
 */
const configs = {
  workingMode: 'NORMAL',
  gapCheck: true,
  beepEnable: true,
  flameAlarm: true,
  flameLevelHLSelect: 0,
  fillLightBrightness: 138,
  ConveyorURate: '0.7459',
  ConveyorAngleCompensate: '0',
  zMoveSpeed: 600,
  globalOffsetZ: 0,
  laserOffsetRed: 'X0Y0',
  laserOffsetBlue: 'X0Y0',
  secondOffsetFlag: true,
  focusPower: 10,
  safePower: 10,
  framePower: 55,
  irLightFocusBrightness: 50,
  zPositionSecondCompensate: 0,
  flameAlarmRecord: false,
  fireboxV1_5Used: false,
  gapCheckWithKey: false,
  enablePreheat: false,
  mdMode: false,
  halfAutoFocus: false,
};

const DELAYS = {
  openLaserDelay: 0,
  closeLocationDelay: 0,
  closeLaserDelay: 0,
  cornerDelay: 0,
  jumpLocationDelay: 0,
  jumpDistanceDelay: 0,
  dotLocationFinish: 0,
  laserOffJumpSpeed: 3000,
};

/**
 * Red and blue get the same delays. In the old set of calls this answers a POST, which therefore
 * reads the delays and changes nothing.
 */
const motionDelays = () => ['red', 'blue'].map((type) => ({ type, para: DELAYS }));

/** For changes that have no visible effect on a simulated machine. */
const accept = command(() => ({}));

/**
 * Used when laserWays gets no build. It names no plane, so the focus then lies at the default of 8
 * mm.
 */
const sabloMaxBed = { side: 220, camera: { x: 0, y: 0 } };

interface LaserBuild extends Pick<LaserBed, 'side' | 'camera'> {
  /** Where the focus lies on the bed, in mm from the zero of the axis. */
  plane?: number;
}

/** Lasers with a red and a blue light. */
export function laserWays(machine: Machine, { plane = 8, ...bed }: LaserBuild = sabloMaxBed): MachineWays {
  // The order counts: the head needs the lights, and the optics need both.
  const lights = new LaserLights(machine);
  const head = new LaserHead(machine, plane, lights);
  const { snap, photograph, beamShift } = laserOptics(machine, bed, { head, lights });
  // Object.assign adds the flag to the head's own object and returns that same object, so the head
  // and the simulator look at the same switches.
  const switches = Object.assign(head.switches, { turnBroken: false });
  // Serves both sets of calls. The GET for the focus uses the same control with the action
  // 'coord', unless its data brings an action of its own.
  const moveFocus: MachineCalls[string] = command((_, { data }) => head.control(data));
  return {
    info: { laserPower: [20, 2], laserType: ['RED', 'BLUE'] },
    workModes: { WORK_PREPARED: 'P_WORK', WORK_STARTED: 'P_WORKING', WORK_PAUSED: 'P_PAUSE' },
    configs,
    reach: bed.side,
    // A function, so that the height is read when it is asked for and not fixed when the machine
    // is built.
    height: () => head.height,
    photograph,
    switches,
    // The flag must have its new value before this is called, as turnBroken is read from the
    // switches here. Of the three names, only that one depends on the direction: clearing it
    // reports nothing.
    onSwitch(name) {
      if (name === 'lidOpen') head.onLid();
      if (name === 'turnBroken' && switches.turnBroken) {
        machine.report({ level: 'error', module: 'MOTOR_DRIVER', type: 'ELEMENT_ABNORMAL' });
        machine.job.stop();
      }
      // Turning the power off and turning it on have the same effect: the lights forget their
      // state, and a movement of the head is broken off.
      if (name === 'power') {
        lights.forget();
        head.breakOff();
      }
    },
    shines: () => lights.now,
    // A moving head goes before the job: as long as it moves, the job's own phase is not told.
    phase: () => (head.isMoving ? 'moving' : machine.job.phase),
    beamShift,
    calls: {
      new: {
        'GET /motion_control/paramter': motionDelays,
        'PUT /motion_control/paramter': accept,
        'GET /laser-head/parameter': () => ({ laserReady: true }),
        'PUT /laser-head/parameter': lights.calls.laserHead,
        'GET /laser-head/focus/parameter': (_, { data }) => head.control({ action: 'coord', ...data }),
        'POST /laser-head/focus/control': moveFocus,
        'PUT /peripheral/param': lights.calls.part,
        'PUT /camera/exposure': lights.calls.camera,
        'PUT /camera/params': lights.calls.sharpness,
        'POST /camera': lights.calls.camera,
        'GET /camera/snap': snap,
        'POST /cnc/cmd': lights.calls.motion,
      },
      old: {
        'POST /peripheral/fill_light': lights.calls.fillLight,
        'POST /peripheral/ir_led': lights.calls.pointer,
        'POST /peripheral/laser_head': lights.calls.laserHead,
        'POST /peripheral/motion_control': motionDelays,
        'POST /focus/control': moveFocus,
        'GET /cmd': lights.calls.motion,
        'GET /camera': lights.calls.camera,
        'POST /camera/exposure': lights.calls.camera,
        'POST /camera/all_param': lights.calls.sharpness,
      },
    },
    topics: {
      LASER_HEAD: '/laser_head/value',
      CAMERA: '/camera/alarm',
      MOTOR_DRIVER: '/u_axis/alarm',
      MOTOR_ALL: '/z_axis/alarm',
      GYRO_SENSOR: '/gyro/alarm',
      FIRE_RECOGNITION: '/fire/alarm',
    },
  };
}
