import { readFile, rename } from 'node:fs/promises';
import { unzipSync } from 'fflate';
import type { Machine } from '../machine';
import { leaveOff } from '../operations';
import { MachineRefusal } from '../request';

/** How a printer says that a task can't be taken from the queue any more. */
const ALREADY_BEGUN = 1;
const JOB_FILE = 1;
/** The name of the preview in the archive. */
const PICTURE = 'preLook.png';
const PASSES = 20;
const HISTORY = 20;
/** A print whose data doesn't arrive within this time is given up. */
const PATIENCE_MS = 30_000;
/** How long the queue may still list a print that has ended, in seconds. */
const KEPT_S = 60;
/** The shares of a print's time that its film is cut, and then heated. */
const CUTTING = 0.1;
const HEATING = 0.3;
/** After so many passes a printer rests, if its switch says so. */
const PASSES_UNTIL_REST = 7;

export interface TaskOrder {
  name?: string;
  type?: string;
  clientId?: string;
  /** The printer makes the print data itself, from the archive that has come. */
  ripMode?: string;
}

/** One task, in the printer's own words. */
export interface PrintTask {
  id: string;
  name: string;
  type: string;
  clientId: string;
  status: string;
  index: number;
  waitIndex?: number;
  printNum: number;
  frameIndex: number;
  currentPrintPass: number;
  totalPrintPass: number;
  /** Seconds. */
  processingTime: number;
  estimatedTime: number;
  /** Seconds since 1970. */
  updateAt: number;
  /** 1 while its film is heated, then 2. */
  heatStatus: number;
  heatProgress: number;
}

const now = () => Math.round(Date.now() / 1000);

/** The prints of all phones, one after another. Each waits for its start. */
export class PrintQueue {
  readonly history: PrintTask[] = [];
  /** During this rest between two steps of a print, the printer reports to be idle. */
  isResting = false;
  private readonly tasks: PrintTask[] = [];
  private readonly pictures = new Map<string, string>();
  private readonly withoutData = new Set<string>();
  private readonly impatient = new Set<string>();
  private isOrdered = false;
  private timer?: NodeJS.Timeout;
  private patience?: NodeJS.Timeout;
  private count = 0;

  constructor(
    private readonly machine: Machine,
    private readonly onChange: () => void,
  ) {}

  get current(): PrintTask | undefined {
    return this.tasks[0];
  }

  get isAtWork(): boolean {
    return this.isPrinting || ['PAUSED', 'CUTTING'].includes(this.current?.status ?? '');
  }

  /** After a pause, the status of a running print is CONTINUE. */
  get isPrinting(): boolean {
    return ['PRINTING', 'CONTINUE'].includes(this.current?.status ?? '');
  }

  get isPaused(): boolean {
    return this.current?.status === 'PAUSED';
  }

  get isHeating(): boolean {
    return this.history.some(({ heatStatus }) => heatStatus === 1);
  }

  async create(order: TaskOrder) {
    const id = `T${Date.now()}${++this.count}`;
    if (order.ripMode === 'device') await this.keepArchive(id);
    else this.withoutData.add(id);
    return { task: this.add(id, order), total: this.tasks.length };
  }

  /** Adds a print of another phone, which begins as soon as its turn comes. */
  createElsewhere(): void {
    const id = `T${Date.now()}${++this.count}`;
    this.impatient.add(id);
    this.add(id, { name: 'Team shirts', type: 'RIP_PROCESSING', clientId: 'another-phone' });
  }

  private add(id: string, { name = '', type = '', clientId = '' }: TaskOrder): PrintTask {
    const task: PrintTask = {
      ...{ id, name, type, clientId, status: 'WAIT_PRINT', index: 0 },
      ...{ printNum: 1, frameIndex: 0, currentPrintPass: 0, totalPrintPass: PASSES, processingTime: 0 },
      estimatedTime: Math.ceil(this.machine.times.job / 1000),
      updateAt: now(),
      ...{ heatStatus: 0, heatProgress: 0 },
    };
    this.tasks.push(task);
    this.moveUp();
    return task;
  }

  /** Renames the archive, as the next one has the same name. */
  private async keepArchive(id: string): Promise<void> {
    const { files } = this.machine;
    const archive = files.path(JOB_FILE, 'output.zip');
    await files.size(archive);
    const kept = files.path(JOB_FILE, `${id}.zip`);
    await rename(archive, kept);
    const { [PICTURE]: picture } = unzipSync(await readFile(kept), {
      filter: ({ name }) => name === PICTURE,
    });
    if (picture) this.pictures.set(id, `data:image/png;base64,${Buffer.from(picture).toString('base64')}`);
  }

  /** The film of the last print that has begun to come out. */
  get film() {
    const task = [...this.tasks, ...this.history].find(({ currentPrintPass }) => currentPrintPass > 0);
    const picture = task && this.pictures.get(task.id);
    return picture && { id: task.id, picture, share: task.currentPrintPass / task.totalPrintPass };
  }

  list() {
    const waiting = this.tasks.filter(({ status }) => status === 'WAIT_PRINT');
    const isKept = ({ updateAt }: PrintTask) => now() - updateAt < KEPT_S;
    const ended = this.machine.allSwitches.keepsEnded ? this.history.filter(isKept).reverse() : [];
    const printTasks = [...ended, ...this.tasks];
    return { printTasks, historyTasks: this.history, waitTotalCount: waiting.length };
  }

  // Print data that a phone makes.

  takeData(taskId: unknown, isWhole: boolean): object {
    const task = this.find(taskId);
    if (isWhole) this.withoutData.delete(task.id);
    this.awaitData();
    if (isWhole && this.isOrdered && task === this.current) this.print();
    return { taskId };
  }

  /** Waits again for the print data of the next print. */
  awaitData(): object {
    clearTimeout(this.patience);
    const { current } = this;
    if (!current || !this.withoutData.has(current.id)) return {};
    this.patience = setTimeout(() => this.end(current, 'CANCELED', 'WORK_FAILED'), PATIENCE_MS).unref();
    return {};
  }

  // The task at the head of the queue.

  start(): void {
    const { current } = this;
    if (!current) throw new MachineRefusal(404, 'no task');
    if (this.machine.switches.lidOpen) throw new MachineRefusal(409, 'a lid is open');
    if (this.isPrinting) return;
    this.isOrdered = true;
    if (!this.withoutData.has(current.id)) this.print();
  }

  pause(): void {
    const { current } = this;
    if (!this.isPrinting) throw new MachineRefusal(409, 'nothing is printed');
    leaveOff(this.machine, () => this.current === current && this.isPrinting && this.hold());
  }

  /** Pauses the print at once. */
  hold(): void {
    this.stopTimer();
    this.tell('WORK_PAUSED', 'PAUSED');
  }

  stop(): void {
    const { current } = this;
    if (!current) throw new MachineRefusal(404, 'no task');
    const end = () => this.tasks.includes(current) && this.end(current, 'CANCELED', 'CANCEL_TASK');
    if (this.isPrinting) leaveOff(this.machine, end);
    else end();
  }

  /** Ends the current print, because the printer can't go on with it. */
  giveUp(): void {
    if (this.current && this.isAtWork) this.end(this.current, 'CANCELED', 'WORK_FAILED');
  }

  /** Removes a task that still waits. */
  cancel(taskId: unknown): void {
    const task = this.find(taskId);
    if (task === this.current && this.isAtWork) throw new MachineRefusal(ALREADY_BEGUN, 'it has begun');
    this.end(task, 'CANCELED', 'CANCEL_TASK');
  }

  /** Without power the film stays as it is, and the print can't go on. */
  loseCurrent(): void {
    this.stopTimer();
    if (this.current && this.isAtWork) this.end(this.current, 'CANCELED', 'CANCEL_TASK');
  }

  private find(taskId: unknown): PrintTask {
    const task = this.tasks.find(({ id }) => id === taskId);
    if (!task) throw new MachineRefusal(404, 'no such task');
    return task;
  }

  private tell(type: string, status: string, task = this.current!): void {
    Object.assign(task, { status, updateAt: now() });
    this.onChange();
    this.machine.notice('STATUS_CONTROLLER', type, { taskId: task.id, clientId: task.clientId });
  }

  private stopTimer(): void {
    clearInterval(this.timer);
    this.isResting = false;
  }

  private restAhead(next: () => void): void {
    const ms = Number(this.machine.allSwitches.rest) * 1000;
    this.stopTimer();
    if (!ms) {
      next();
      return;
    }
    this.isResting = true;
    this.onChange();
    this.timer = setTimeout(() => {
      this.isResting = false;
      next();
      this.onChange();
    }, ms);
  }

  private print(): void {
    this.tell('WORK_STARTED', this.isPaused ? 'CONTINUE' : 'PRINTING');
    this.printOn();
  }

  private printOn(): void {
    const task = this.current!;
    const passMs = this.machine.times.job / PASSES;
    clearInterval(this.timer);
    this.timer = setInterval(() => {
      task.currentPrintPass++;
      task.processingTime = Math.ceil((task.currentPrintPass * passMs) / 1000);
      task.updateAt = now();
      const isRestDue = this.machine.allSwitches.rest && task.currentPrintPass % PASSES_UNTIL_REST === 0;
      if (task.currentPrintPass < PASSES) {
        if (isRestDue) this.restAhead(() => this.printOn());
        return;
      }
      task.frameIndex = task.printNum;
      this.restAhead(() => this.cut(task));
    }, passMs);
  }

  private cut(task: PrintTask): void {
    const isCut = Boolean(this.machine.configs.autoKnifeCut);
    if (isCut) this.tell('CUTTING', 'CUTTING');
    this.timer = setTimeout(() => this.finish(task), isCut ? this.machine.times.job * CUTTING : 0);
  }

  private finish(task: PrintTask): void {
    const isHeated = Boolean(this.machine.allSwitches.roaster);
    Object.assign(task, isHeated ? { heatStatus: 1 } : { heatStatus: 2, heatProgress: 100 });
    this.end(task, 'FINISHED', 'WORK_FINISHED');
    if (!isHeated) return;
    setTimeout(() => {
      Object.assign(task, { heatStatus: 2, heatProgress: 100, updateAt: now() });
      this.onChange();
    }, this.machine.times.job * HEATING).unref();
  }

  private end(task: PrintTask, status: string, type: string): void {
    if (task === this.current) {
      this.stopTimer();
      this.isOrdered = false;
    }
    this.tasks.splice(this.tasks.indexOf(task), 1);
    this.withoutData.delete(task.id);
    this.history.unshift(task);
    this.history.splice(HISTORY);
    this.tell(type, status, task);
    this.moveUp();
  }

  /** Moves the waiting tasks up. If a phone makes the first one's data, the printer now asks for it. */
  private moveUp(): void {
    for (const [index, task] of this.tasks.entries()) Object.assign(task, { index, waitIndex: index });
    const { current } = this;
    if (current && this.withoutData.has(current.id)) {
      this.machine.notice('PRINT_TASK', 'REQUEST_PD_FILE', {
        taskId: current.id,
        clientId: current.clientId,
      });
    }
    this.awaitData();
    if (current && this.impatient.delete(current.id)) this.print();
    this.onChange();
  }
}
