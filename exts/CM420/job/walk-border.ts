import { jobStages, STEP_REST_MS } from '@/ext-framework/contract/job-stages';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { assertInLan } from '@/ext-framework/core/checks/common-check-rules';
import { COORDINATE, cornersOf } from '@/ext-framework/core/checks/program-corners';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { StepRest } from '@/ext-framework/core/runs/step-rest';
import { DeliveredFrame } from '@/ext-framework/processing/delivery/delivered-frame';
import { checker } from '../checks';
import { gavroStates } from '../device/borrowed-states';
import type { Cm420Ext } from '../device/cm420-ext';
import { AIMING } from '../device/gavro-runs';
import { isInReach, type Point } from '../device/motion';
import { checkIdle, refuse } from '../device/order-checks';
import { headOf, workheadOf } from '../heads';
import { stageOfWorkState } from '../states';

type WeakLaserAnswer = 'enable' | 'disable' | undefined;

/** Tells whether the machine frames, and when the aiming laser has to be switched. */
export class WalkBorderTracker {
  active = false;

  start(): void {
    this.active = true;
  }

  stop(): void {
    this.active = false;
  }

  take(event?: MachineState): WeakLaserAnswer {
    if (!this.active) return undefined;
    if (event === 'BEFORE_START') return 'enable';
    if (event !== 'CANCEL_PROCESS') return undefined;
    this.stop();
    return 'disable';
  }
}

const FIRST_MOVE = new RegExp(`G0?[01]\\s*X\\s*${COORDINATE}\\s*Y\\s*${COORDINATE}`, 'i');

/** Where the program's first move goes, in mm. */
function findStartPoint(program: string): Point | undefined {
  const [, x, y] = FIRST_MOVE.exec(program) ?? [];
  return x === undefined ? undefined : { x: Number(x), y: Number(y) };
}

/** Moves the head to the start of the outline and then along it, with the aiming laser on. */
export class Cm420Frame extends DeliveredFrame<Cm420Ext> {
  readonly session = new WalkBorderTracker();
  private aiming?: MachineRun;
  private isRoundOver = false;
  private readonly rest = new StepRest(STEP_REST_MS);

  /** To be called with every stage that the machine reports. */
  follow(event?: MachineState): void {
    // A job may replace the frame without a report of its end. Unlike a frame, it has a task.
    const isReplaced = this.ext.delivery.taskAtWork !== '' && jobStages.includes(event ?? '');
    // After a finished round another one may follow, unless the machine is idle then.
    const isOver = isReplaced || event === 'CANCEL_PROCESS' || (event === 'IDLE' && this.isRoundOver);
    if (event) this.isRoundOver = event === 'FINISH_PROCESS';
    const answer = this.session.take(isOver ? 'CANCEL_PROCESS' : event);
    // After the loss of the LAN the session has ended, but the laser is still on.
    this.applyWalkBorderWeakLaser(isOver && this.aiming ? 'disable' : answer);
    if (event) this.followRest(event);
  }

  /** The end of a frame may go unreported: then the machine is just idle. */
  private followRest(event: MachineState): void {
    if (event === 'IDLE' && this.aiming)
      this.rest.begin(() => {
        if (!this.ext.delivery.frames.isDue) this.follow('CANCEL_PROCESS');
      });
    else this.rest.end();
  }

  private applyWalkBorderWeakLaser(answer: WeakLaserAnswer): void {
    if (!answer) return;
    this.ext.runQuietly('weakLaser', () => (answer === 'enable' ? this.aim() : this.endAiming()));
  }
  /**
   * Switches the aiming laser on for the frame. If that ends while the link is lost, the next connection switches it off.
   */
  private aim(): Promise<void> {
    const { runs } = this.ext;
    this.aiming ??= runs.begin(AIMING, { second: 'beside', stop: async () => this.endAiming() });
    return this.aiming.borrow(gavroStates(this.ext).aimingLaser, true);
  }
  private async endAiming(): Promise<void> {
    const { aiming } = this;
    this.aiming = undefined;
    await (aiming ? aiming.end() : this.ext.settings.weakLaser(false));
  }

  protected async send(program: string, ordered: AbortSignal): Promise<void> {
    const { ext } = this;
    // Otherwise the check of the pallet, whose state is unknown then, would refuse with a misleading text.
    if (!ext.connected) refuse(ext, 'device.status.please_connect_device', 'info');
    const frame = ext.delivery.beginFrame(ordered);
    // How far the head reaches depends on its type.
    await ext.head.recognise(frame.signal);
    await checkIdle(ext);
    if (await checker.device.rules.palletState.check(ext))
      refuse(ext, 'device.cm420.palletNotInstalled', 'info');
    const workhead = workheadOf(headOf(ext).type);
    const start = findStartPoint(program);
    const places = [start ?? [], cornersOf(program)].flat();
    if (!places.every((place) => isInReach(ext, { ...place, z: 0 })))
      refuse(ext, 'device.process.element_out_zoom');
    // The head must not move while the frame before this one is still being sent.
    await ext.delivery.settleLastStop('frame');
    frame.throwIfCancelled();
    assertInLan(ext);
    const { signal } = frame;
    if (start) await ext.runs.move(() => ext.motion.gotoPosition({ ...start, z: 0 }, { signal }));
    else ext.logInfo('startWalkBorder: no start point', program.slice(0, 120));
    frame.throwIfCancelled();
    await ext.apis!.uploadWalkBorderGcode!({ data: new Blob([program]), signal });
    const data = {
      filetype: 'TXT',
      filename: 'border.txt',
      mode: 'MOTOR',
      type: 'FRAME',
      workhead,
      processMode: 'PLANE',
      frameWeakLaser: true,
    };
    ext.processManager.leaveEndedTask();
    await ext.delivery.orderFrame(frame, () => ext.apis!.setWalkBorderParam!({ data }));
    this.session.start();
    this.applyWalkBorderWeakLaser('enable');
    if (!ext.delivery.frames.mayRun) this.followUnanswered();
  }

  /** The frame may have ended before its order was answered. */
  private followUnanswered(): void {
    const { currentStatus, status } = this.ext.deviceInfo;
    this.follow(currentStatus as MachineState | undefined);
    this.follow(stageOfWorkState(status?.workStatus));
  }

  override get isRunning(): boolean {
    return super.isRunning || this.session.active;
  }

  /** Switches the aiming laser off, even if the stop fails. */
  protected override async halt(stop: () => Promise<void>): Promise<void> {
    const { ext } = this;
    if (ext.dataParser) ext.dataParser.isWalkBorder = false;
    try {
      await stop();
    } finally {
      this.session.stop();
      this.applyWalkBorderWeakLaser('disable');
    }
  }
}
