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

/** From this release on, the firmware repeats a frame by itself. The release is the third part of the version. */
const FRAMES_BY_ITSELF_FROM = 9;

/** The frame: the head walks along the border of a job with its laser off. */
export class FennowMaxWalkBorder extends DeliveredFrame<FennowMaxExt> {
  private repeated = '';
  private watch?: SleepWatch;

  /** The program that older firmware is sent again after each round. */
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
    // Checked here, as the native screens bring programs of their own.
    if (!cornersOf(program).every((corner) => ext.moves.isInReach(corner))) refuseBeyondBed(ext);
    ext.work.isStopRequested = false;
    // Watches from now on, as the phone may also sleep until after the first round has ended.
    this.endWatch();
    this.watch = watchForSleep();
    try {
      await actionGuards.walkBorder.run(ext, () => this.upload(program, ext.delivery.beginFrame(ordered)));
    } finally {
      if (!this.repeated) this.endWatch();
    }
  }

  /**
   * Older firmware frames only one round at a time, so it gets the next one here. If the phone has slept since the last one,
   * the head stays where it is. It isn't stopped either: that would end what another phone has begun meanwhile.
   */
  async repeat(): Promise<void> {
    if (!this.walkBorderGcode || !this.ext.apis) return;
    if (this.watch?.hasSlept) this.ext.work.leaveFrame();
    else await this.start(this.walkBorderGcode);
  }

  /** The present round may end before the stop arrives: no other may follow it. */
  override abandon(): Promise<void> {
    this.walkBorderGcode = '';
    return super.abandon();
  }

  /** After a cancel no round may follow, even if the last one has ended by itself meanwhile. */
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
      // Reports about the work before the frame may have ended the frame here.
      ext.work.takeUpFrame();
    } catch (error) {
      ext.work.isWalkBorder = false;
      // In the other cases the user knows: he has ended the frame himself, or is told that the machine may still begin.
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
    // If a job has replaced the frame, that goes on and ends by itself.
    ext.work.isStopRequested ||= !ext.work.reportedTaskId;
    this.walkBorderGcode = '';
    return this.confirmEnd(stop);
  }

  /** The sheet only closes once the machine has confirmed the stop, as it has the button that ends the frame. */
  async confirmEnd(stop = () => this.ext.delivery.stopFrame()): Promise<void> {
    await stop();
    this.ext.updateReactiveData('walkBorder.visible', false);
  }
}
