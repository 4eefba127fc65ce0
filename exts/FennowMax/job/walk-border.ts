import { failureText } from '@/common/failure-text';
import { type SleepWatch, watchForSleep } from '@/common/sleep-watch';
import { isOrderWithdrawn } from '@/ext-framework/contract/orders';
import { refuseBeyondBed } from '@/ext-framework/core/checks/bed-limits';
import { cornersOf } from '@/ext-framework/core/checks/program-corners';
import { UnansweredError } from '@/ext-framework/core/errors/order-failures';
import { DeliveredFrame } from '@/ext-framework/processing/delivery/delivered-frame';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { shortProgram } from '../api/entries';
import { actionGuards } from '../checks/guards';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { DEFAULT_FRAME } from '../device/ui-state';
import { PrintToolType } from '../heads/head-table';

/** From this release on, which is the third part of its version, the firmware repeats a frame by itself. */
const FRAMES_BY_ITSELF_FROM = 9;

/** The frame: the head walks along the border of a job with its laser off. */
export class FennowMaxWalkBorder extends DeliveredFrame<FennowMaxExt> {
  private repeated = '';
  private watch?: SleepWatch;

  /** What older firmware gets again after each round. */
  get walkBorderGcode(): string {
    return this.repeated;
  }
  set walkBorderGcode(program: string) {
    this.repeated = program;
    if (program) this.watch ??= watchForSleep();
    else this.endWatch();
  }

  private endWatch(): void {
    this.watch?.end();
    this.watch = undefined;
  }

  get default(): { power: number; speed: number } {
    return { ...DEFAULT_FRAME };
  }

  get data(): { power: number; speed: number } {
    return { power: 0, speed: this.ext.page.walkBorder.data.speed };
  }

  update(values: Record<string, unknown>): void {
    const pairs = Object.entries(values).map(([name, value]): [string, unknown] => [
      `walkBorder.data.${name}`,
      value,
    ]);
    this.ext.updateReactiveData(pairs);
  }

  checkVersion(): boolean {
    const parts = (this.ext.deviceInfo.version ?? '').split('.');
    this.ext.logInfo('walkBorder checkVersion', parts[2]);
    return parts.length > 2 && Number(parts[2]) >= FRAMES_BY_ITSELF_FROM;
  }

  protected async send(program: string, ordered: AbortSignal): Promise<void> {
    const { ext } = this;
    // The native screens bring programs of their own.
    if (!cornersOf(program).every((corner) => ext.moves.isInReach(corner))) refuseBeyondBed(ext);
    ext.work.isStopRequested = false;
    // The first round may also end while the phone sleeps over its answer.
    this.endWatch();
    this.watch = watchForSleep();
    try {
      await actionGuards.walkBorder.run(ext, () => this.upload(program, ext.delivery.beginFrame(ordered)));
    } finally {
      if (!this.repeated) this.endWatch();
    }
  }

  /**
   * Older firmware frames one round at a time. A head that has come to rest while the phone slept stays there: a stop would end
   * what another phone has begun since.
   */
  async repeat(): Promise<void> {
    if (!this.walkBorderGcode || !this.ext.apis) return;
    if (this.watch?.hasSlept) this.ext.work.leaveFrame();
    else await this.start(this.walkBorderGcode);
  }

  /** A round that is on its way may end before the stop behind it comes: no other follows. */
  override abandon(): Promise<void> {
    this.walkBorderGcode = '';
    return super.abandon();
  }

  /** No round follows a cancel, though the one before may have ended by itself meanwhile. */
  endRounds(): void {
    if (!this.walkBorderGcode) return;
    this.walkBorderGcode = '';
    this.ext.work.isStopRequested = true;
  }

  private async upload(gcode: string, frame: UploadAttempt): Promise<void> {
    const { ext } = this;
    const apis = ext.apis!;
    const { signal } = frame;
    ext.logInfo('walkBorder upload', gcode.length);
    ext.work.isWalkBorder = true;
    try {
      frame.throwIfCancelled();
      if (this.checkVersion()) {
        await ext.delivery.transferFrame(frame, (onOrder) =>
          apis.uploadFrameGcode!({ data: gcode, signal, onOrder }),
        );
      } else {
        await apis.setToolType!({ params: { type: PrintToolType.Frame } });
        frame.throwIfCancelled();
        await ext.delivery.transferFrame(frame, (onOrder) =>
          apis.uploadGcode!({ data: gcode, params: { zip: false }, signal, onOrder, ...shortProgram(ext) }),
        );
        this.walkBorderGcode = gcode;
      }
      // What was heard meanwhile of the work before may have ended the frame here.
      ext.work.takeUpFrame();
    } catch (error) {
      ext.work.isWalkBorder = false;
      // Of others the user knows: he has ended it himself, or hears that the machine may still begin.
      if (!isOrderWithdrawn(error) && !(error instanceof UnansweredError)) {
        ext.logError('walkBorder failed', failureText(error));
        ext.emitError('device.process.gcode_upload_fail');
      }
      throw error;
    }
  }

  protected override halt(stop: () => Promise<void>): Promise<void> {
    const { ext } = this;
    if (ext.dataParser) ext.dataParser.isWalkBorder = false;
    ext.updateReactiveData('walkBorder.tipModalVisible', false);
    ext.work.isWalkBorder = false;
    // A job that has taken its place goes on, and ends by itself.
    ext.work.isStopRequested ||= !ext.work.reportedTaskId;
    this.walkBorderGcode = '';
    return this.confirmEnd(stop);
  }

  /** The sheet stays while the machine has not confirmed it: it holds the button that ends the frame. */
  async confirmEnd(stop = () => this.ext.delivery.stopFrame()): Promise<void> {
    await stop();
    this.ext.updateReactiveData('walkBorder.visible', false);
  }
}
