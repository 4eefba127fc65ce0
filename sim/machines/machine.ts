import { EventEmitter } from '@/common/events';
import { accessorySwitches, MachineAccessories } from './accessories';
import { Admission } from './admission';
import { MachineFirmware } from './firmware';
import { type Job, JobRunner, type JobTimes } from './job';
import type { Program } from './job-package';
import { MachineFiles } from './machine-files';
import { MachineRefusal, type MachineRequest } from './request';
import type { MachineWays, SimulatedModel } from './simulated-model';
import type { BeamShift } from './workpiece';

/** A report that a machine sends by itself, over every connection. */
export interface Report {
  /** "warnning" is how some firmware spells it. */
  level: 'fatal' | 'error' | 'warning' | 'warnning' | 'notice';
  module: string;
  type: string;
  info?: unknown;
}

const initialSwitches = {
  /** The plug is in. Without it all connections end. */
  power: true,
  /** The network cable is in. Without it nothing gets through, and connections don't notice that they have ended. */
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
  /** Questions are refused; commands are still carried out. */
  refusesQuestions: false,
  /** The machine can't make session tokens. */
  sessionFails: false,
  /** Calls are neither carried out nor answered. */
  silent: false,
  /** How long each answer takes, in milliseconds. */
  answerDelay: 0,
  /** How long each answer travels, in milliseconds. It tells what was true when it was sent. */
  answerTravel: 0,
  /** How late the machine begins what it was ordered. A stop can arrive before that. */
  orderDelay: 0,
  /** The machine confirms an order at once, though it begins it late, and loses a stop in between. */
  answersFirst: false,
  /** The machine takes no job while it has another one, even if that one only waits. */
  oneJob: false,
  /** The machine doesn't report the settings that an app has changed. */
  quiet: false,
  /** How late the machine pauses or ends a running job, though it confirms that at once. */
  haltDelay: 0,
  /** How long the machine still reports the former settings after a change. */
  settingsDelay: 0,
  /** How long each piece of a file takes. */
  transferDelay: 0,
  /** Old firmware leaves its HTTP connections open for the next request. */
  keepsConnections: false,
  /** The maker has published a newer firmware for it. */
  newFirmware: false,
  /** The published firmware arrives changed. */
  damagedPackage: false,
  /** The download of the published firmware stops half way. */
  stalledDownload: false,
  /** All connections are lost in the middle of a firmware update. */
  lostWhileBurning: false,
  /** After an update the machine comes back with the old firmware. */
  keepsOldFirmware: false,
  ...accessorySwitches,
};
export type MachineSwitches = typeof initialSwitches;

/** The settings of every machine. Its model adds more. */
const initialConfigs = { purifierTimeout: 30, purifierBeepEnable: true, taskId: '' };

const BUTTON_PROCESS = '1';
const IDLE = 'P_IDLE';

/** The last job that the machine has begun to burn. */
interface BurntJob {
  job: Job;
  motion: string;
  /** How much of it is on the material. */
  progress: number;
  /** Where the lights hit while it was burnt. */
  shift?: BeamShift;
}

export interface MachineOptions {
  address: string;
  /** Where the machine answers while a USB cable leads to the phone. */
  usbAddress?: string;
  dataFolder: string;
  times: JobTimes;
}

/** One machine: what it is, what it stores and what it is doing. Its connections are in other files. */
export class Machine extends EventEmitter<{
  report: [Report];
  switched: [string];
  /** Somebody has given it a command, which it may refuse. */
  command: [MachineRequest];
}> {
  address: string;
  readonly usbAddress: string;
  readonly times: JobTimes;
  readonly admission: Admission;
  readonly job: JobRunner;
  readonly files: MachineFiles;
  readonly firmware: MachineFirmware;
  readonly accessories: MachineAccessories;
  readonly switches: MachineSwitches = { ...initialSwitches };
  readonly configs: Record<string, unknown>;
  /** What the machine's model adds. */
  readonly ways: MachineWays;
  readonly statistics = { worktime: 5400, standbyTime: 36_000, worktimes: 3 };
  /** The mode that an app has set. It lasts until another one is set, and the machine refuses jobs meanwhile. */
  mode = IDLE;
  /** The last program that the machine has received. */
  program: Program | undefined;
  /** What lies on its bed. */
  burnt: BurntJob | undefined;
  /** The alarms that still last since the machine was switched on. Apps ask for them when they connect. */
  alarms: Report[] = [];
  /** The replaced settings, and until when the machine still reports them. */
  readonly former = new Map<string, { value: unknown; until: number }>();
  /** Counts the losses of power. After each one the machine forgets what it was about to do. */
  outages = 0;
  /** A job that the loss of power has broken off, and how long it had worked. */
  interrupted: { job: Job; worked: number } | undefined;
  /** For tests: changes the answer to "METHOD /path", as odd firmware may do. */
  distort?: (name: string, answer: unknown, request: MachineRequest) => unknown;
  name: string;
  /** The Wi-Fi network that it belongs to. */
  wifi = 'Workshop';

  constructor(
    readonly model: SimulatedModel,
    { address, usbAddress = '', dataFolder, times }: MachineOptions,
  ) {
    super();
    this.address = address;
    this.usbAddress = usbAddress;
    this.times = times;
    this.name = model.name;
    this.admission = new Admission(this);
    this.files = new MachineFiles(dataFolder);
    this.firmware = new MachineFirmware(this);
    this.accessories = new MachineAccessories(this);
    this.job = new JobRunner(times, {
      onEvent: (type, job) => this.reportWork(type, job),
      onIdle: () => this.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: this.mode }),
    });
    this.ways = model.createWays(this);
    this.configs = { ...initialConfigs, ...this.ways.configs };
  }

  /** Sends a report, except without power. */
  report(report: Report): void {
    if (!this.switches.power) return;
    if (report.level !== 'notice') this.alarms.push(report);
    if (report.type === 'ELEMENT_RECOVER') {
      this.alarms = this.alarms.filter(({ module }) => module !== report.module);
    }
    this.emit('report', report);
  }

  notice(module: string, type: string, info?: unknown): void {
    this.report({ level: 'notice', module, type, info });
  }

  /** The machine's switches together with those of its model. */
  get allSwitches(): Record<string, boolean | number> {
    return { ...this.switches, ...this.ways.switches };
  }

  setSwitches(changes: Partial<MachineSwitches>): void {
    for (const [name, value] of Object.entries(changes)) {
      const { [name]: known } = this.allSwitches;
      if (known === undefined || known === value) continue;
      const { switches = {} } = this.ways;
      Object.assign(Object.hasOwn(switches, name) ? switches : this.switches, { [name]: value });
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

  setMode(mode: unknown): void {
    if (typeof mode !== 'string') throw new MachineRefusal(400, 'no mode');
    this.mode = mode;
    this.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode });
  }

  get isInMode(): boolean {
    return this.mode !== IDLE;
  }

  /** While it works, nothing but its program moves its head. */
  assertAtRest(): void {
    if (this.job.isBusy) throw new MachineRefusal(503, 'device is working');
  }

  /** The button on the machine: admits an app that waits for it, else starts, pauses or resumes the job. */
  pressButton(): void {
    if (this.admission.confirm()) return;
    this.notice('BUTTON', 'SHOERT_PRESS', BUTTON_PROCESS);
    const { phase } = this.job;
    if (phase === 'running') this.job.pause();
    else if ((phase === 'ready' || phase === 'paused') && !this.obstacle) this.job.start();
  }

  /** Whether the app can reach the machine this way. */
  isOn(road: 'lan' | 'usb' | 'cloud'): boolean {
    const isThere = road === 'cloud' || this.model.protocol !== undefined;
    return isThere && this.switches.power && this.switches[road];
  }

  private onSwitch(name: string): void {
    const { lidOpen, keyInserted, emergencyStop, power } = this.switches;
    if (!power) {
      this.outages++;
      this.alarms = [];
      const { isBusy, current, elapsed } = this.job;
      if (isBusy && current?.kind === 'processing') this.interrupted = { job: current, worked: elapsed };
      this.job.stop();
      this.mode = IDLE;
      this.firmware.abort();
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
    this.ways.onSwitch?.(name);
    if (this.job.phase === 'running' && this.obstacle) this.job.pause();
  }

  private reportWork(type: string, job: Job): void {
    const { kind, taskId } = job;
    const info = this.ways.workInfo?.(job) ?? (kind === 'frame' ? 'framing' : { taskId });
    const mode = this.ways.workModes?.[type];
    if (mode) this.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode });
    this.notice('STATUS_CONTROLLER', type, info);
    if (kind === 'processing') this.burn(type, job);
    if (kind === 'frame' || type !== 'WORK_FINISHED') return;
    this.statistics.worktimes++;
    this.notice('WORK_RESULT', type, { result: 'success', taskId });
  }

  private burn(type: string, job: Job): void {
    if (this.burnt?.job === job) this.burnt.progress = this.job.progress;
    else if (type === 'WORK_STARTED') {
      this.burnt = { job, motion: this.program!.motion, progress: 0, shift: this.ways.beamShift?.() };
    }
  }
}
