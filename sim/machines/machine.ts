import { EventEmitter } from '@/common/events';
import { Admission } from './admission';
import { type Job, JobRunner, type JobTimes } from './job';
import type { Program } from './job-package';
import { MachineFiles } from './machine-files';
import type { MachineModel } from './models';

/** What a machine says by itself, on every road that leads to it. */
export interface Report {
  level: 'fatal' | 'error' | 'warning' | 'notice';
  module: string;
  type: string;
  info?: unknown;
}

const initialSwitches = {
  /** The plug is in. Without it all connections end. */
  power: true,
  /** The network cable is in. Without it nothing gets through, and nobody hears of an end. */
  lan: true,
  /** The machine is signed in to the cloud. */
  cloud: true,
  /** A USB cable leads to the phone. */
  usb: false,
  lidOpen: false,
  /** The key of the machine's lock is in. */
  keyInserted: true,
  emergencyStop: false,
  /** Commands are refused; questions are still answered. */
  refuses: false,
  /** The machine can't make session tokens. */
  sessionFails: false,
  /** How long each answer takes, in milliseconds. */
  answerDelay: 0,
};
export type MachineSwitches = typeof initialSwitches;

/** Configuration of a new machine, in the firmware's own units. */
const initialConfigs: Record<string, unknown> = {
  workingMode: 'NORMAL',
  gapCheck: true,
  beepEnable: true,
  flameAlarm: true,
  flameLevelHLSelect: 0,
  fillLightBrightness: 138,
  purifierTimeout: 30,
  purifierBeepEnable: true,
  taskId: '',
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
};

const BUTTON_PROCESS = '1';

/** The last job that the machine has begun to burn. */
interface BurntJob {
  job: Job;
  motion: string;
  /** How much of it is on the material. */
  progress: number;
}

export interface MachineOptions {
  address: string;
  dataFolder: string;
  times: JobTimes;
}

/** One machine: what it is, what it holds and what it is doing. The roads to it are other files' subject. */
export class Machine extends EventEmitter<{ report: [Report]; switched: [keyof MachineSwitches] }> {
  readonly address: string;
  readonly admission: Admission;
  readonly job: JobRunner;
  readonly files: MachineFiles;
  readonly switches: MachineSwitches = { ...initialSwitches };
  readonly configs = { ...initialConfigs };
  readonly statistics = { worktime: 5400, standbyTime: 36_000, worktimes: 3 };
  /** What the machine was given last. */
  program: Program | undefined;
  /** What lies on its bed. */
  burnt: BurntJob | undefined;
  name: string;
  /** Height of the laser head above its zero, in millimetres. */
  z = 8;

  constructor(
    readonly model: MachineModel,
    { address, dataFolder, times }: MachineOptions,
  ) {
    super();
    this.address = address;
    this.name = model.name;
    this.admission = new Admission(this);
    this.files = new MachineFiles(dataFolder);
    this.job = new JobRunner(times, {
      onEvent: (type, job) => this.reportWork(type, job),
      onIdle: () => this.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' }),
    });
  }

  report(report: Report): void {
    this.emit('report', report);
  }

  notice(module: string, type: string, info?: unknown): void {
    this.report({ level: 'notice', module, type, info });
  }

  setSwitches(changes: Partial<MachineSwitches>): void {
    for (const name of Object.keys(changes) as (keyof MachineSwitches)[]) {
      if (!Object.hasOwn(initialSwitches, name) || this.switches[name] === changes[name]) continue;
      Object.assign(this.switches, { [name]: changes[name] });
      this.onSwitch(name);
      this.emit('switched', name);
    }
  }

  /** Why no job may run now, in the firmware's words. */
  get obstacle(): 'NOT_READY' | 'BUTTON' | 'LOCK' | undefined {
    const { lidOpen, keyInserted, emergencyStop } = this.switches;
    if (emergencyStop) return 'NOT_READY';
    if (!keyInserted) return 'BUTTON';
    return lidOpen && this.configs.gapCheck ? 'LOCK' : undefined;
  }

  /** The button on the machine: admits an app that waits for it, else starts, pauses or resumes the job. */
  pressButton(): void {
    if (this.admission.confirm()) return;
    this.notice('BUTTON', 'SHOERT_PRESS', BUTTON_PROCESS);
    const { phase } = this.job;
    if (phase === 'running') this.job.pause();
    else if ((phase === 'ready' || phase === 'paused') && !this.obstacle) this.job.start();
  }

  /** Whether a road to the machine is open from end to end. */
  isOn(road: 'lan' | 'usb' | 'cloud'): boolean {
    return this.switches.power && this.switches[road];
  }

  private onSwitch(name: keyof MachineSwitches): void {
    const { lidOpen, keyInserted, emergencyStop, power } = this.switches;
    if (!power) {
      this.job.stop();
      this.admission.endSessions();
    }
    if (name === 'lidOpen') {
      const { lidSensors = [undefined] } = this.model;
      for (const sensor of lidSensors) this.notice('GAP', lidOpen ? 'OPEN' : 'CLOSE', sensor);
    }
    if (name === 'keyInserted') this.notice('MACHINE_LOCK', keyInserted ? 'CLOSE' : 'OPEN');
    if (name === 'emergencyStop' && emergencyStop) {
      this.notice('EMERGENCY_STOP', 'PRESS_DOWN');
      this.job.stop();
    }
    if (this.job.phase === 'running' && this.obstacle) this.job.pause();
  }

  private reportWork(type: string, job: Job): void {
    const { kind, taskId } = job;
    this.notice('STATUS_CONTROLLER', type, kind === 'frame' ? 'framing' : { taskId });
    if (kind === 'processing') this.burn(type, job);
    if (kind === 'frame' || type !== 'WORK_FINISHED') return;
    this.statistics.worktimes++;
    this.notice('WORK_RESULT', type, { result: 'success', taskId });
  }

  private burn(type: string, job: Job): void {
    if (this.burnt?.job === job) this.burnt.progress = this.job.progress;
    else if (type === 'WORK_STARTED') this.burnt = { job, motion: this.program!.motion, progress: 0 };
  }
}
