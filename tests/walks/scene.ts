import { vi } from 'vitest';
import { sleep } from '@/common/timing';
import { endStages } from '@/ext-framework/contract/job-stages';
import type { ProcessingExt } from '@/ext-framework/processing/controller/processing-ext';
import { dispatch } from '@/main/device-src-bridge/core/bridge-rpc';
import { setExtGetter } from '@/main/device-src-bridge/core/device-access';
import { TaskManager } from '@/main/services/tasks/task-manager';
import type { MachineSwitches } from '@/sim/machines/machine';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import type { CallsOf, NativeCall } from '../moments/native-calls';
import { stagesOf } from '../moments/rows';
import type { WalkedMachine } from './machines';
import type { WalkPhone } from './phone';
import { endOf, LATE_MS, PhoneScene, SETTLING_MS } from './phone-scene';
import { type TapName, Witness } from './witness';

const FRAME = 'G90\nG0X60Y50\nG1X80Y50S40F60000\nG1X80Y60\n';
const goodLink: Partial<MachineSwitches> = {
  lidOpen: false,
  silent: false,
  answerDelay: 0,
  orderDelay: 0,
};
type WalkedExt = ProcessingExt & { deviceCmdParsing(message: unknown): void };

async function callNative([url, payload = {}]: NativeCall): Promise<void> {
  const { code, msg, data } = JSON.parse(await dispatch(url, payload));
  if (code !== 'SUCCESS') throw { code, message: msg };
  if (data?.success === 0 || data?.success === false)
    throw { code: data.failKey ?? data.code, message: data.message };
}

/** A phone with the app, a machine, whoever stands there, and another phone. */
export class Scene extends PhoneScene<WalkedExt> {
  readonly witness: Witness;
  private jobs = 0;

  constructor(
    private readonly line: WalkedMachine,
    machine: SimulatedMachine,
    private readonly phone: WalkPhone,
  ) {
    super(machine);
    this.witness = new Witness(machine, line);
  }

  protected createExt(): WalkedExt {
    const tasks = new TaskManager();
    const { createTask } = tasks;
    tasks.createTask = (...args) => {
      const task = createTask.apply(tasks, args);
      this.witness.noteTask(task.id);
      return task;
    };
    const Model = this.line.Ext as new (...args: unknown[]) => WalkedExt;
    const ext = new Model(this.phone.createContexts(tasks), 'Mobile');
    vi.spyOn(ext, 'setKeepAliveMsg').mockReturnValue();
    setExtGetter(() => ext as never);
    return ext;
  }

  override sleep(seconds: number): Promise<void> {
    this.witness.noteSleep(seconds);
    return super.sleep(seconds);
  }

  turn(switches: Partial<MachineSwitches>): void {
    this.byHand(() => this.machine.setSwitches(switches));
  }

  byHand<T>(act: () => T): T {
    return this.witness.byHand(act);
  }

  finishJob(): void {
    const { job } = this.machine;
    if (job.phase === 'running') this.byHand(() => job.finish());
  }

  giveOthersJob(): void {
    const { machine } = this;
    if (machine.job.isBusy) return;
    const taskId = this.witness.nextOthersTask();
    this.byHand(() => {
      machine.program = { motion: '' };
      machine.configs.taskId = taskId;
      machine.notice('DEVICE_CONFIG', 'VALUE_CHANGE', { taskId });
      machine.job.prepare({ kind: 'processing', taskId });
    });
  }

  startOthersJob(): void {
    this.giveOthersJob();
    const { job, obstacle } = this.machine;
    if (job.phase === 'ready' && !obstacle) this.byHand(() => job.start());
  }

  /** Answers how the app says that it has ended. */
  async tap(name: TapName): Promise<string> {
    if (!this.app) await this.openApp();
    const { app, witness } = this;
    if (!app) return 'closed';
    // No screen offers the start of nothing.
    if (name === 'start' && endStages.includes(this.shown.stage)) return 'not offered';
    // The program is there before the user can tap.
    if (name.startsWith('upload')) await this.writeProgram();
    if (app !== this.app) return 'closed';
    const tap = witness.tap(name);
    const end = await endOf(this.order(name, app.ext));
    if (app === this.app) witness.tapEnded(tap, end);
    return end;
  }

  private async writeProgram(): Promise<void> {
    const program = `G90\n# job ${++this.jobs}\nG0X60Y50\nG1X80Y50S400F600\n`;
    await this.phone.files.write('task/gcode.txt', program);
  }

  /** As the native screens do it, where they have calls for it. */
  private async order(name: TapName, { job, frame }: ProcessingExt): Promise<unknown> {
    const { calls } = this.line;
    const byName: Record<TapName, [calls: CallsOf | undefined, order: () => Promise<unknown>]> = {
      upload: [calls.job!.pm, () => Promise.reject()],
      'upload and start': [calls.job!.pm, () => Promise.reject()],
      start: [calls.start?.pm, () => job!.start()],
      pause: [undefined, () => job!.pause()],
      cancel: [calls.cancel?.pm, () => job!.cancel()],
      'cancel upload': [calls['cancel upload']?.pm, () => job!.cancelUpload()],
      frame: [undefined, () => frame!.start(FRAME)],
      'end frame': [undefined, () => frame!.end()],
    };
    const [native, order] = byName[name];
    if (!native) return order();
    const autoStart = Number(name === 'upload and start');
    for (const call of native({ autoStart, frame: FRAME, vyxPath: '', canvasId: '' })) await callNative(call);
  }

  private get isTruth(): boolean {
    const { stage, isConnected, isSilent } = this.shown;
    const { phase, current } = this.machine.job;
    // Not every machine tells of a frame that its lid or button holds.
    const asFrame = current?.kind === 'frame' ? [...stagesOf.running, this.line.frameStage] : [];
    return isConnected && !isSilent && [...stagesOf[phase], ...asFrame].includes(stage);
  }

  /** All links are good again: now everything has to come right. */
  async settle(): Promise<void> {
    const { machine, witness } = this;
    this.turn(goodLink);
    await this.finding;
    this.loseLink();
    await (this.app ? this.findLink() : this.openApp());
    await sleep(witness.hasOpenOrder ? LATE_MS : SETTLING_MS);
    const phaseOf = () => `${machine.job.phase} ${machine.job.current?.kind ?? ''}`;
    if (!(await this.until(() => this.isTruth))) {
      const { stage, isConnected, isSilent } = this.shown;
      witness.fault(
        `shows ${JSON.stringify({ stage, isConnected, isSilent })} while the machine is ${phaseOf()}`,
      );
    }
    witness.checkLastCancel();
    witness.checkEnds();
    this.byHand(() => machine.job.stop());
    await sleep(1000);
    const expectTap = async (name: TapName, phase: string) => {
      const end = await this.tap(name);
      const isThere = await this.until(() => machine.job.phase === phase, 3000);
      if (end !== 'done' || !isThere)
        witness.fault(`afterwards, ${name} ${end}; the machine is ${phaseOf()}`);
    };
    await expectTap('upload', 'ready');
    if (this.line.startsByButton) this.byHand(() => machine.pressButton());
    else await expectTap('start', 'running');
    await expectTap('cancel', 'idle');
  }

  async end(): Promise<void> {
    this.turn({ ...goodLink, usb: false });
    this.closeApp();
    this.byHand(() => this.machine.job.stop());
    this.witness.end();
    await this.until(() => this.machine.connections === 0, 10_000);
  }
}
