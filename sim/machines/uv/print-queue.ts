import { readFile } from 'node:fs/promises';
import { unzipSync } from 'fflate';
import type { Machine } from '../machine';
import { leaveOff, takeTime } from '../operations';
import { command, type MachineCalls, MachineRefusal } from '../request';
import { drawPrint, readPrintOrder } from './print-picture';

const JOB_FILE = 1;
const HISTORY = 20;
/** How often the printer reports the progress of a print. */
const STEPS = 20;
const DEFAULT_PASSES = 20;
/** The share of a print's time in which the printer makes its data. */
const RIP_TIME = 0.05;
const MOST_RIP_MS = 1000;
/** Shares of time don't sum up exactly. */
const TOLERANCE = 1e-6;
const DOTS_IN_A_PASS = 1000;
/** After so many steps a printer rests, if its switch says so. */
const STEPS_UNTIL_REST = 7;

/** One task, in the printer's own words. */
export interface UvPrintTask {
  id: string;
  name: string;
  type: string;
  clientId: string;
  status: 'TRANSFERRING' | 'WAIT_PRINT' | 'PRINTING' | 'PAUSED' | 'DRYING' | 'FINISHED' | 'CANCELED';
  /** The task that is printed has 0, the waiting ones count from 1. */
  index: number;
  processingMode: string;
  printNum: number;
  frameIndex: number;
  currentPrintPass: number;
  totalPrintPass: number;
  continuePassNumber: number;
  /** Seconds. */
  processingTime: number;
  estimateTime: number;
  /** Seconds since 1970. */
  updatedAt: number;
  [field: string]: unknown;
}

export type UvWork = 'WorkReady' | 'WorkPlay' | 'WorkPause' | 'WorkDrying' | 'Idle';

/**
 * How far the height in a job may be wrong, in mm. With a larger distance the print would be blurred, with a smaller one the
 * head would strike what lies there.
 */
const HEIGHT_TOLERANCE = 1;

export interface UvQueueReports {
  /** The height of what lies on the plate now, in mm of the Z axis. */
  plateTop(): number;
  /** Whether the printer is measuring, moving or cleaning: the next print waits until that has ended. */
  isOccupied(): boolean;
  /**
   * Called before a print. Answers whether the printer has begun to care for its heads: the print waits until that has
   * ended.
   */
  careForHeads(): boolean;
  /** How long a print dries before it counts as finished, in ms. */
  dryingMs(): number;
  /** How long the printer reports to be idle between two steps of a print, in ms. */
  restMs(): number;
  onRest(): void;
  onWork(work: UvWork, taskId: string): void;
  onTask(task: UvPrintTask): void;
  onList(): void;
}

const now = () => Math.round(Date.now() / 1000);

/** The prints of all phones, one after another. Each begins as soon as it is its turn and its source is there. */
export class UvPrintQueue {
  readonly history: UvPrintTask[] = [];
  /** What the printer does for the current print; idle without one. */
  work: UvWork = 'Idle';
  /** Whether the printer is resting between two steps of a print. */
  isResting = false;
  private readonly tasks: UvPrintTask[] = [];
  private readonly pictures = new Map<string, string>();
  private readonly ready = new Set<string>();
  /** The print for which the heads have already been cared for. */
  private caredFor = '';
  private interrupted: object = {};
  /** The share of the current print that is done. */
  private worked = 0;
  private timer?: NodeJS.Timeout;
  private count = 0;

  constructor(
    private readonly machine: Machine,
    private readonly reports: UvQueueReports,
  ) {}

  readonly calls: MachineCalls = {
    'POST /project/task/create': command((_, { data, params }) => this.create(data, params)),
    'POST /project/task/info': command((_, { data }) => this.takeSource(data)),
    'POST /project/task/cancel': command((_, { data }) => this.cancel(data.id)),
    'GET /project/task/list': () => ({
      print_tasks: this.tasks,
      history_tasks: this.history,
      totalPrintTaskCount: this.tasks.length,
    }),
    'GET /project/task/cache-info': () => ({ leftBytes: 8 * 1024 ** 3 }),
    'GET /project/task/power-down-info': () => this.interrupted,
    'POST /project/task/clear-power-down-info': command(() => {
      this.interrupted = {};
      return {};
    }),
    'POST /project/device/control': command((_, { params, data }) =>
      this.control(params.action ?? data.action),
    ),
  };

  get current(): UvPrintTask | undefined {
    return this.tasks[0];
  }

  get isAtWork(): boolean {
    return this.work !== 'Idle';
  }

  /** The film of the last print that has begun to come out. */
  get film() {
    const task = [...this.tasks, ...this.history].find(({ currentPrintPass }) => currentPrintPass > 0);
    const picture = task && this.pictures.get(task.id);
    return picture && { id: task.id, picture, share: task.currentPrintPass / task.totalPrintPass };
  }

  /** Adds a print of another phone, and starts it. */
  createElsewhere(): void {
    const { id } = this.create({ name: 'Door signs' }, { clientId: 'PV220', type: 'RIP_DEVICE' });
    this.ready.add(id);
    this.begin();
  }

  private create(data: Partial<UvPrintTask>, params: Record<string, unknown>) {
    const task: UvPrintTask = {
      ...{ name: '', processingMode: '', printNum: 1, continuePassNumber: 0 },
      ...data,
      id: `U${Date.now()}${++this.count}`,
      type: String(params.type ?? ''),
      clientId: String(params.clientId ?? ''),
      ...{ status: 'TRANSFERRING', index: 0, frameIndex: 0, currentPrintPass: 0, processingTime: 0 },
      totalPrintPass: data.totalPrintPass || DEFAULT_PASSES,
      estimateTime: data.estimateTime || Math.ceil(this.machine.times.job / 1000),
      updatedAt: now(),
    };
    const isFirst = data.insertFront === true || params.insertFront === true;
    this.tasks.splice(isFirst ? Number(this.isAtWork) : this.tasks.length, 0, task);
    this.arrange();
    return { id: task.id, index: task.index };
  }

  private async takeSource({ id, fileType }: { id?: string; fileType?: string }): Promise<object> {
    const task = this.find(id);
    if (fileType !== 'RIP_INPUT_READY') throw new MachineRefusal(400, `what is ${fileType}?`);
    const path = this.machine.files.path(JOB_FILE, `${id}/input.zip`);
    await this.machine.files.size(path);
    const archive = unzipSync(await readFile(path));
    // Fails if the task was cancelled meanwhile.
    this.find(id);
    const order = readPrintOrder(archive);
    if (!order || order.public?.onlyWorkDes) throw new MachineRefusal(400, 'no print parameters');
    this.assertHeight(order.public?.zValue);
    task.continuePassNumber = order.public?.continuePassNumber ?? 0;
    task.currentPrintPass = task.continuePassNumber;
    const picture = drawPrint(archive, order);
    if (picture) this.pictures.set(task.id, picture);
    this.ready.add(task.id);
    if (task !== this.current) this.tell(task, 'WAIT_PRINT');
    this.begin();
    return {};
  }

  private assertHeight(zValue?: number): void {
    const top = this.reports.plateTop();
    if (zValue === undefined || Math.abs(zValue - top) <= HEIGHT_TOLERANCE) return;
    throw new MachineRefusal(409, `the print is for a height of ${zValue}, and the plate is at ${top}`);
  }

  private find(id: unknown): UvPrintTask {
    const task = this.tasks.find((one) => one.id === id);
    if (!task) throw new MachineRefusal(404, 'no such task');
    return task;
  }

  private async control(action: unknown): Promise<object> {
    if (action !== 'PAUSE') await takeTime(this.machine);
    const { current } = this;
    if (!current || !this.isAtWork) throw new MachineRefusal(404, 'nothing is printed');
    if (action === 'PAUSE') leaveOff(this.machine, () => this.current === current && this.pause());
    else if (this.machine.switches.lidOpen) throw new MachineRefusal(409, 'the lid is open');
    else if (this.work === 'WorkPause') this.print(current);
    return {};
  }

  pause(): void {
    if (this.work === 'WorkPlay') this.hold();
  }

  private hold(): void {
    this.stopTimer();
    this.tell(this.current!, 'PAUSED');
    this.setWork('WorkPause');
  }

  private cancel(id: unknown): object {
    const task = this.find(id);
    const end = () => this.tasks.includes(task) && this.end(task, 'CANCELED');
    if (task === this.current && this.work === 'WorkPlay') leaveOff(this.machine, end);
    else end();
    return {};
  }

  /** Ends all prints. The waiting ones are not printed either when the power comes back, as nobody may be there. */
  losePower(): void {
    const { current } = this;
    this.stopTimer();
    if (current && this.isAtWork) {
      const { id, currentPrintPass: powerDownPass } = current;
      this.interrupted = { id, powerDownPass, powerDownFinishDotCurPass: DOTS_IN_A_PASS / 2 };
    }
    this.work = 'Idle';
    for (const task of this.tasks.splice(0))
      this.history.unshift(Object.assign(task, { status: 'CANCELED' }));
    this.ready.clear();
  }

  private tell(task: UvPrintTask, status: UvPrintTask['status']): void {
    Object.assign(task, { status, updatedAt: now() });
    this.reports.onTask(task);
  }

  private setWork(work: UvWork, taskId = this.current?.id ?? ''): void {
    this.work = work;
    this.arrange();
    this.reports.onWork(work, taskId);
  }

  private arrange(): void {
    for (const [place, task] of this.tasks.entries()) task.index = place + Number(!this.isAtWork);
    this.reports.onList();
  }

  /** Begins the next print if nothing is in its way. Also called whenever the printer has become free. */
  begin(): void {
    const { current, machine, reports } = this;
    if (!current || this.isAtWork || reports.isOccupied() || !this.ready.has(current.id)) return;
    if (this.caredFor !== current.id) {
      this.caredFor = current.id;
      if (reports.careForHeads()) return;
    }
    this.ready.delete(current.id);
    this.worked = 0;
    this.setWork('WorkReady');
    clearInterval(this.timer);
    // The lid may have been opened since.
    const go = () => (machine.switches.lidOpen ? this.hold() : this.print(current));
    const ready = () => this.restAhead(go);
    this.timer = setTimeout(ready, Math.min(machine.times.job * RIP_TIME, MOST_RIP_MS));
  }

  private stopTimer(): void {
    clearInterval(this.timer);
    this.isResting = false;
  }

  private restAhead(next: () => void): void {
    const ms = this.reports.restMs();
    if (!ms) {
      next();
      return;
    }
    this.stopTimer();
    this.isResting = true;
    this.reports.onRest();
    this.timer = setTimeout(() => {
      this.isResting = false;
      next();
      this.reports.onRest();
    }, ms);
  }

  private print(task: UvPrintTask): void {
    this.tell(task, 'PRINTING');
    this.setWork('WorkPlay');
    const stepMs = this.machine.times.job / STEPS;
    const { totalPrintPass: total } = task;
    this.worked = Math.max(this.worked, task.currentPrintPass / total);
    task.frameIndex ||= 1;
    let steps = 0;
    this.stopTimer();
    this.timer = setInterval(() => {
      if (task.currentPrintPass === total && task.frameIndex < task.printNum) this.beginCopy(task);
      this.worked = Math.max(this.worked, task.currentPrintPass / total) + 1 / STEPS;
      task.currentPrintPass = Math.min(Math.floor(this.worked * total + TOLERANCE), total);
      task.processingTime += stepMs / 1000;
      if (task.currentPrintPass < total || task.frameIndex < task.printNum) {
        this.tell(task, 'PRINTING');
        if (++steps === STEPS_UNTIL_REST && this.reports.restMs()) this.restAhead(() => this.print(task));
        return;
      }
      clearInterval(this.timer);
      this.restAhead(() => this.dry(task));
    }, stepMs);
  }

  /** Begins the next copy, with passes of its own. */
  private beginCopy(task: UvPrintTask): void {
    Object.assign(task, { currentPrintPass: 0, frameIndex: task.frameIndex + 1 });
    this.worked = 0;
  }

  private dry(task: UvPrintTask): void {
    const ms = this.reports.dryingMs();
    if (ms) {
      this.tell(task, 'DRYING');
      this.setWork('WorkDrying');
      this.timer = setTimeout(() => this.end(task, 'FINISHED'), ms);
    } else this.end(task, 'FINISHED');
  }

  private end(task: UvPrintTask, status: 'FINISHED' | 'CANCELED'): void {
    const wasPrinted = task === this.current && this.isAtWork;
    if (wasPrinted) this.stopTimer();
    this.tasks.splice(this.tasks.indexOf(task), 1);
    this.history.unshift(task);
    this.history.splice(HISTORY);
    this.ready.delete(task.id);
    this.tell(task, status);
    if (wasPrinted) this.setWork('Idle', task.id);
    else this.arrange();
    this.begin();
  }
}
