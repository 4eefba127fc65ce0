import { failureText } from '@/common/failure-text';
import { isOrderWithdrawn } from '@/ext-framework/contract/orders';
import { UnansweredError } from '@/ext-framework/processing/delivery/job-requests';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { actionGuards } from '../checks/guards';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { DEFAULT_FRAME } from '../device/ui-state';
import { PrintToolType } from '../heads/head-table';

/** From this release on, which is the third part of its version, the firmware repeats a frame by itself. */
const FRAMES_BY_ITSELF_FROM = 9;

/** The frame: the head walks along the border of a job with its laser off. */
export class FennowMaxWalkBorder {
  /** What older firmware gets again after each round. */
  walkBorderGcode = '';

  constructor(private readonly ext: FennowMaxExt) {}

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

  async start(gcode = this.walkBorderGcode): Promise<void> {
    const { ext } = this;
    if (!gcode || !ext.apis) {
      ext.logInfo('walkBorder: nothing to frame');
      return;
    }
    const ordered = ext.orders.begin('frame');
    await actionGuards.walkBorder.run(ext, () => this.send(gcode, ext.delivery.beginFrame(ordered)));
  }

  private async send(gcode: string, frame: UploadAttempt): Promise<void> {
    const { ext } = this;
    const apis = ext.apis!;
    const { signal } = frame;
    ext.logInfo('walkBorder upload', gcode.length);
    ext.isWalkBorder = true;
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
          apis.uploadGcode!({ data: gcode, params: { zip: false }, signal, onOrder }),
        );
        this.walkBorderGcode = gcode;
      }
      ext.updateReactiveData('walkBorder.visible', true);
    } catch (error) {
      ext.isWalkBorder = false;
      // The user has ended it himself, or has to know that the machine may still begin.
      if (isOrderWithdrawn(error) || error instanceof UnansweredError) throw error;
      ext.logError('walkBorder failed', failureText(error));
      ext.emitError('device.process.gcode_upload_fail');
    }
  }

  /** The sheet stays while the machine has not confirmed it: it holds the button that ends the frame. */
  async stop(): Promise<void> {
    const { ext } = this;
    await ext.delivery.stopFrame();
    ext.updateReactiveData('walkBorder.visible', false);
  }
}
