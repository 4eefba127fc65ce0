import { vi } from 'vitest';
import { sleep } from '@/common/timing';
import { endStages, LONGEST_REST_MS } from '@/ext-framework/contract/job-stages';
import type { ProcessingExt } from '@/ext-framework/processing/controller/processing-ext';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { LastOrders } from '@/main/device/manager/last-orders';
import { setExtGetter } from '@/main/device-src-bridge/core/device-access';
import { forgetSentJobs } from '@/main/device-src-bridge/core/sent-jobs';
import { TaskManager } from '@/main/services/tasks/task-manager';
import { linkApp } from '@/sim/machines/join-extension';
import type { MachineSwitches } from '@/sim/machines/machine';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import type { CallsOf } from '../moments/native-calls';
import { stagesOf } from '../moments/rows';
import { Bystanders } from './bystanders';
import { leftoverOf } from './leftover';
import { prompt } from './link-steps';
import { type Deed, deedNames, type WalkedMachine } from './machines';
import type { WalkPhone } from './phone';
import { BACK_MS, endOf, LATE_MS, PhoneScene, SETTLING_MS } from './phone-scene';
import { callNative, uploadByPage } from './screens';
import { StepRests } from './step-rests';
import { type TapName, Witness } from './witness';

const FRAME = 'G90\nG0X60Y50\nG1X80Y50S40F60000\nG1X80Y60\n';
const goodLink: Partial<MachineSwitches> = {
  ...prompt,
  power: true,
  emergencyStop: false,
  keyInserted: true,
  lidOpen: false,
};
/** The page has either a new job or the last one, and sends only what it has. */
const otherOnPage: Partial<Record<TapName, TapName>> = {
  'upload by page': 'upload again',
  'upload again': 'upload by page',
};

type WalkedExt = ProcessingExt & { deviceCmdParsing(message: unknown): void };

/** A phone with the app, a machine, a person at the machine, and another phone. */
export class Scene extends PhoneScene<WalkedExt> {
  readonly witness: Witness;
  readonly bystanders: Bystanders;
  readonly rests: StepRests;
  private jobs = 0;
  /** The settings of the machine. */
  private readonly before: Readonly<Record<string, unknown>>;
  /** The user has turned to another machine, and is not back yet. */
  private leaving?: LastOrders;
  /** The next user has not found the machine yet. */
  private isSignedOut = false;

  /** A second machine of the model, once the user has turned to it. */
  private twin?: { ext: WalkedExt; link: ReturnType<typeof linkApp> };
  /** The last upload was for the second machine, so cancelling an upload ends that one. */
  private isTwinSent = false;
  /** The user writes no program for one machine before the other one has taken its own. */
  private writing: Promise<unknown> = Promise.resolve();
  /** The last job for the machine itself, from its program to its end at the machine. */
  private upload: Promise<unknown> = Promise.resolve();
  private tasks = new TaskManager();

  constructor(
    private readonly line: WalkedMachine,
    machine: SimulatedMachine,
    private readonly others: { phone: WalkPhone; twin: SimulatedMachine },
  ) {
    super(machine);
    this.witness = new Witness(machine, line, () => this.isHeard);
    this.bystanders = new Bystanders(machine, this.witness);
    this.rests = new StepRests(machine, this.witness);
    machine.on('switched', this.followSwitch, this);
    this.before = { ...machine.configs };
  }

  private followSwitch(name: string): void {
    if (name === 'keyInserted') this.witness.noteKey();
    if (name !== 'power') return;
    if (this.machine.switches.power) void this.findLink();
    else this.loseLink();
  }

  protected createExt(): WalkedExt {
    // A closed page no longer sends its job.
    forgetSentJobs();
    const tasks = new TaskManager();
    const { createTask } = tasks;
    tasks.createTask = (...args) => {
      const task = createTask.apply(tasks, args);
      this.witness.noteTask(task.id);
      return task;
    };
    this.tasks = tasks;
    const ext = this.createModel();
    setExtGetter(() => ext as never);
    return ext;
  }

  private createModel(): WalkedExt {
    const Model = this.line.Ext as new (...args: unknown[]) => WalkedExt;
    const ext = new Model(this.others.phone.createContexts(this.tasks), 'Mobile');
    vi.spyOn(ext, 'setKeepAliveMsg').mockReturnValue();
    return ext;
  }

  override closeApp(): void {
    this.twin?.link.close();
    this.twin = undefined;
    this.writing = this.upload = Promise.resolve();
    super.closeApp();
  }

  /** Switches to the second machine, gives it a job, and comes back. */
  async giveTwinJob(): Promise<void> {
    const { app, line, others } = this;
    if (!app) return;
    void app.ext.endFrameAndRuns();
    if (!this.twin) {
      const ext = this.createModel();
      this.twin = { ext, link: linkApp(ext, others.twin) };
      await this.twin.link.findLink();
    }
    const { twin } = this;
    const program = `# twin ${++this.jobs}`;
    const send = async () => {
      if (!twin || app !== this.app) return;
      await others.phone.files.write('task/gcode.txt', `G90\n${program}\nG0X60Y50\nG1X80Y50S400F600\n`);
      setExtGetter(() => twin.ext as never);
      const calls = line.calls.job!.pm!({ autoStart: 0, frame: FRAME, vyxPath: '', canvasId: '' });
      const sent = endOf(Promise.all(calls.map(callNative)));
      setExtGetter(() => app.ext as never);
      this.isTwinSent = true;
      const end = await sent;
      this.isTwinSent = false;
      if (app !== this.app) return;
      const { motion = '' } = others.twin.program ?? {};
      this.witness.tell(`job for the twin: ${end}`);
      if (end === 'done' && !motion.includes(program)) this.witness.fault(`the twin has ${motion}`);
      others.twin.job.stop();
    };
    this.writing = Promise.all([this.writing, this.upload]).then(send);
    await this.writing;
  }

  override sleep(seconds: number): Promise<void> {
    this.witness.noteSleep(seconds);
    return super.sleep(seconds);
  }

  turn(switches: Partial<MachineSwitches>): void {
    this.byHand(() => this.machine.setSwitches(switches));
  }

  byHand<T>(act: () => T): T {
    this.rests.end();
    return this.witness.byHand(act);
  }

  /**
   * Leaves the machine like the host when the user switches to another one. If he is back in time, the connection is kept.
   */
  leaveMachine(): void {
    const { app } = this;
    if (!app || this.leaving) return;
    const leaving = new LastOrders(() => false);
    this.leaving = leaving;
    leaving.close(app.ext as never, () => {
      if (leaving === this.leaving && app === this.app) this.loseLink();
    });
  }

  override async findLink(): Promise<void> {
    const { app } = this;
    this.leaving = undefined;
    this.isSignedOut = false;
    await super.findLink();
    // Only browsers report the progress of a download.
    app?.ext.overrideApis({
      captureGlobalImage: (send, _, request) => send!({ ...request, onDownloadProgress: undefined }),
    });
  }

  /** The next user has the same phone and machine. */
  async signOut(): Promise<void> {
    const { app } = this;
    if (!app) return;
    void app.ext.endFrameAndRuns();
    this.loseLink();
    app.ext.job!.forget();
    this.twin?.ext.job?.forget();
    this.isSignedOut = true;
    this.witness.userGone();
    await BaseProcessManager.getTaskStore().forgetUser();
    // The next user takes a moment to sign in.
    await sleep(1000);
  }

  /** Taps a button, and answers how the app says that this has ended. */
  async tap(name: TapName): Promise<string> {
    if (!this.app) await this.openApp();
    const { app } = this;
    if (!app) return 'closed';
    // No screen offers something that is not possible now.
    const isNothing =
      (name === 'start' && endStages.includes(this.shown.stage)) ||
      (name === 'upload by page' && !app.ext.uploadGCode) ||
      (deedNames.includes(name as Deed) && !this.line.deeds[name as Deed]);
    if (isNothing || this.isSignedOut) return 'not offered';
    if (name === 'upload again') return this.giveAgain(app);
    if (!name.startsWith('upload')) return this.give(name, app);
    // The program is there before the user can tap.
    const written = this.writing.then(() => this.writeProgram());
    this.writing = written;
    const upload = written.then((program) => this.give(name, app, program));
    this.upload = upload;
    return upload;
  }

  private async give(name: TapName, app: NonNullable<Scene['app']>, program?: number): Promise<string> {
    const { witness } = this;
    if (app !== this.app) return 'closed';
    if (witness.isUnderWay(otherOnPage[name])) return 'not offered';
    const tap = witness.tap(name, program);
    // If this machine's job is known to wait for its button, the cancel is for that one, too.
    const isForTwin = name === 'cancel upload' && this.isTwinSent && !app.ext.job!.isWaiting;
    const end = await endOf(this.order(name, app.ext));
    if (app === this.app) witness.tapEnded(tap, isForTwin ? `${end}, for the twin` : end);
    return end;
  }

  /** Repeats a job, as its page offers it after its end. */
  private async giveAgain(app: NonNullable<Scene['app']>): Promise<string> {
    const isOver = () => app !== this.app || endStages.includes(this.shown.stage);
    const program = this.witness.programOf(app.ext.processing.taskId);
    return program && (await this.until(isOver, 500))
      ? this.give('upload again', app, program)
      : 'not offered';
  }

  /** Writes the next program, and answers its number. */
  private async writeProgram(): Promise<number> {
    const number = ++this.jobs;
    const program = `G90\n# job ${number}\nG0X60Y50\nG1X80Y50S400F600\n`;
    await this.others.phone.files.write('task/gcode.txt', program);
    return number;
  }

  /** Gives the order like the native screens, if they have calls for it. */
  private async order(name: TapName, { job, frame, processing }: ProcessingExt): Promise<unknown> {
    // A user who makes a new job has left the page of the one before.
    if (name.startsWith('upload')) processing.setIsRepeatProcess(false);
    const { calls } = this.line;
    const { [name as Deed]: deed } = this.line.deeds;
    if (deed) return deed(this.app!.ext as never);
    const byName: Record<
      Exclude<TapName, Deed>,
      [calls: CallsOf | undefined, order: () => Promise<unknown>]
    > = {
      upload: [calls.job!.pm, () => Promise.reject()],
      'upload and start': [calls.job!.pm, () => Promise.reject()],
      'upload by page': [undefined, () => uploadByPage(processing)],
      'upload again': [undefined, () => processing.repeatProcess().then(() => uploadByPage(processing))],
      start: [calls.start?.pm, () => job!.start()],
      pause: [undefined, () => job!.pause()],
      cancel: [calls.cancel?.pm, () => job!.cancel()],
      'cancel upload': [calls['cancel upload']?.pm, () => job!.cancelUpload()],
      frame: [undefined, () => frame!.start(FRAME)],
      'end frame': [undefined, () => frame!.end()],
    };
    const [native, order] = byName[name as 'upload'];
    if (!native) return order();
    const autoStart = Number(name === 'upload and start');
    for (const call of native({ autoStart, frame: FRAME, vyxPath: '', canvasId: '' })) await callNative(call);
  }

  protected get untruth(): string {
    const { stage, isLocalTask } = this.shown;
    const { phase, current } = this.machine.job;
    // Not every machine reports that its lid or button has paused a frame.
    const asFrame = current?.kind === 'frame' ? [...stagesOf.running, this.line.frameStage] : [];
    const isTrue = [...stagesOf[phase], ...asFrame].includes(stage);
    const isOthers = isLocalTask && phase === 'running' && this.witness.isOthers(current);
    if (isTrue && !isOthers) return '';
    return `shows ${JSON.stringify({ stage, isLocalTask })} while the machine is ${phase} ${current?.kind ?? ''}`;
  }

  /** Makes all links good again: now everything has to come right. */
  async settle(): Promise<void> {
    const { machine, witness } = this;
    await this.until(() => !machine.firmware.isBurning);
    this.turn(goodLink);
    this.reportDelay = 0;
    this.losesNews = false;
    await this.finding;
    this.loseLink();
    await sleep(BACK_MS);
    await (this.app ? this.findLink() : this.openApp());
    await sleep(witness.hasOpenOrder ? LATE_MS : SETTLING_MS);
    const phaseOf = () => `${machine.job.phase} ${machine.job.current?.kind ?? ''}`;
    await this.expectTruth();
    witness.checkLastCancel();
    witness.checkEnds();
    this.byHand(() => machine.job.stop());
    if (witness.hasMarks) await this.tap('end marks');
    // A machine that seems idle may only rest between two steps, and gets no other order meanwhile.
    await sleep(LONGEST_REST_MS - SETTLING_MS + 1000);
    const leftover = () => leftoverOf(this.app!.ext, machine, this.before);
    await this.until(() => leftover() === '');
    if (leftover()) witness.fault(leftover());
    const expectTap = async (name: TapName, phase: string) => {
      let end = await this.tap(name);
      // The user gets this answer after a focus that was broken off.
      if (end.includes('headHeight') && witness.hasFocused) {
        await expectTap('move', 'idle');
        end = await this.tap(name);
      }
      const isThere = await this.until(
        () => machine.job.phase === phase && this.untruth === '',
        3000 + prompt.orderDelay,
      );
      if (end !== 'done' || !isThere)
        witness.fault(`afterwards, ${name} ${end}; the machine is ${phaseOf()}`);
    };
    await expectTap('upload', 'ready');
    if (this.line.startsByButton) this.byHand(() => machine.pressButton());
    else await expectTap('start', 'running');
    await expectTap('cancel', 'idle');
  }

  async end(): Promise<void> {
    this.stopWatching();
    this.closeApp();
    this.turn({ ...goodLink, usb: false, newFirmware: false, keepsOldFirmware: false });
    this.byHand(() => this.machine.job.stop());
    // Nothing of this walk is left for the next one.
    this.machine.interrupted = undefined;
    this.machine.setMode('P_IDLE');
    Object.assign(this.machine.configs, this.before);
    this.witness.end();
    this.machine.off('switched', this.followSwitch, this);
    this.others.twin.setSwitches({ usb: false });
    const isLeft = () => this.machine.connections + this.others.twin.connections === 0;
    await this.until(isLeft, 10_000);
  }
}
