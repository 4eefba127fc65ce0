import { startLimit } from '@/common/timing';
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

/** Whether the machine frames, and what the aiming laser has to do meanwhile. */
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

/** Where the program's first move leads, in mm. */
function findStartPoint(program: string): Point | undefined {
  const [, x, y] = FIRST_MOVE.exec(program) ?? [];
  return x === undefined ? undefined : { x: Number(x), y: Number(y) };
}

/** Whoever has framed may go on with a job at once, which the picture would hold up. */
const PICTURE_MS = 3000;

/** The head goes to the start of the outline and then follows it, with the aiming laser on. */
export class Cm420Frame extends DeliveredFrame<Cm420Ext> {
  readonly session = new WalkBorderTracker();
  private aiming?: MachineRun;
  private isRoundOver = false;
  private readonly rest = new StepRest(STEP_REST_MS);
  /** The user may have moved his piece into the light. */
  private isPictureDue = false;

  /** The native editor takes a new picture of the bed as soon as it hears of that: not in the middle of a frame. */
  noteLidClosed(): void {
    this.isPictureDue = this.session.active;
    if (!this.isPictureDue) this.ext.alarms.reportLidClosed();
  }

  /** Takes every stage that the machine reports. */
  follow(event?: MachineState): void {
    // A job, which has a name unlike a frame, may take its place untold.
    const isReplaced = this.ext.delivery.taskAtWork !== '' && jobStages.includes(event ?? '');
    // Another round may follow the one that is finished, unless the machine rests then.
    const isOver = isReplaced || event === 'CANCEL_PROCESS' || (event === 'IDLE' && this.isRoundOver);
    if (event) this.isRoundOver = event === 'FINISH_PROCESS';
    const answer = this.session.take(isOver ? 'CANCEL_PROCESS' : event);
    // Without the local network the session has ended, and the laser shines on.
    this.applyWalkBorderWeakLaser(isOver && this.aiming ? 'disable' : answer);
    if (event) this.followRest(event);
  }

  /** Not every frame ends with a word of its own. */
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
  /** A frame that is ended at the machine after a lost link leaves it to the next connection to switch the laser off. */
  private aim(): Promise<void> {
    const { runs } = this.ext;
    this.aiming ??= runs.begin(AIMING, { second: 'beside', stop: async () => this.endAiming() });
    return this.aiming.borrow(gavroStates(this.ext).aimingLaser, true);
  }
  private async endAiming(): Promise<void> {
    const { aiming } = this;
    this.aiming = undefined;
    if (this.isPictureDue) startLimit(PICTURE_MS, () => this.tellLidClosed());
    await (aiming ? aiming.end() : this.ext.settings.weakLaser(false));
  }

  private tellLidClosed(): void {
    const { ext, session } = this;
    const isBusy = session.active || ext.orders.isOpen || ext.isMoving;
    if (!this.isPictureDue || isBusy || ext.deviceInfo.lidState) return;
    this.isPictureDue = false;
    ext.alarms.reportLidClosed();
  }

  protected async send(program: string, ordered: AbortSignal): Promise<void> {
    const { ext } = this;
    // Its pallet is not known then, and would be blamed.
    if (!ext.connected) refuse(ext, 'device.status.please_connect_device', 'info');
    const frame = ext.delivery.beginFrame(ordered);
    // How far it gets is known by the head.
    await ext.head.recognise(frame.signal);
    await checkIdle(ext);
    if (await checker.device.rules.palletState.check(ext))
      refuse(ext, 'device.cm420.palletNotInstalled', 'info');
    const workhead = workheadOf(headOf(ext).type);
    const start = findStartPoint(program);
    const places = [start ?? [], cornersOf(program)].flat();
    if (!places.every((place) => isInReach(ext, { ...place, z: 0 })))
      refuse(ext, 'device.process.element_out_zoom');
    // The head does not move while the frame before is still being sent.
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

  /** It may have ended before its order was answered. */
  private followUnanswered(): void {
    const { currentStatus, status } = this.ext.deviceInfo;
    this.follow(currentStatus as MachineState | undefined);
    this.follow(stageOfWorkState(status?.workStatus));
  }

  override get isRunning(): boolean {
    return super.isRunning || this.session.active;
  }

  /** Whatever becomes of the stop, the aiming laser does not stay on. */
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
