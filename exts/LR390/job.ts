import type { WalkBorderParams } from '@/gcode/job/types';
import { SabloMaxGcodeBuilder } from '../laser/job/gcode-builder';
import { SabloMaxProcessor } from '../laser/job/processor';
import { smokingFanMissing } from './alarms';
import type { Lr390Ext } from './lr390-ext';

export class Lr390GcodeBuilder extends SabloMaxGcodeBuilder {
  /** Uses the machine's own powers, not the user's. Without a job, the outline counts as a long one. */
  override getWalkBorderParams(outline = this.ext.dataParser?.boundingRect): WalkBorderParams {
    const length = outline ? 2 * (outline.width + outline.height) : Number.POSITIVE_INFINITY;
    return this.gcodeConfig.framing!(this.getWalkBorderSettings(), this.ext.deviceInfo, length);
  }

  override async buildBorderManifest(): Promise<void> {
    await this.ext.getBlueLaserNTC?.();
    await super.buildBorderManifest();
  }
}

export class Lr390Processor extends SabloMaxProcessor {
  declare protected readonly ext: Lr390Ext;

  constructor(ext: Lr390Ext) {
    super(ext);
  }

  /** Without these files, a frame would have the wrong power, or lie beside the place of the job. */
  override async beforeGenerate(): Promise<void> {
    await Promise.all([super.beforeGenerate(), this.ext.events.takeMissingFiles()]);
  }

  protected override async beforeUploadGcode(): Promise<void> {
    const { ext } = this;
    if (ext.deviceInfo.smokingFanStatus === false) ext.onReceiveError(smokingFanMissing);
    ext.camera.endSharpness();
  }
}
