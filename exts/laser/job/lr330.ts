/*
 * Builds the frame program of this series, a cross around the box of the job, and hands it to the
 * processor. The builder writes it to the border file from the parser's bounding box, while the
 * processor asks the same crossBorder method for the box of a frame selection. On an attachment
 * the builder leaves both the border program and its manifest to the base class.
 */
import { commandNumber } from '@/gcode/command-number';
import { boxOfRect } from '@/gcode/job/bounds';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import type { Box } from '@/gcode/job/types';
import { buildLrHeadTail } from '@/gcode/series/lr/head-tail';
import { crossBorder } from './cross-border';
import type { FrameSelection } from './frame-selection';
import { SabloMaxGcodeBuilder } from './gcode-builder';
import { SabloMaxProcessor } from './processor';

/** In tenths of a percent, for a machine that has not told its own. */
export const DEFAULT_FRAME_POWER = 55;

/** Frames with a cross, except on an attachment, where the frame is longer than the bed. */
export class LR330GcodeBuilder extends SabloMaxGcodeBuilder {
  override async buildWalkBorderGcode(): Promise<void> {
    if (this.isOnAttachment) return super.buildWalkBorderGcode();
    const program = this.crossBorder(boxOfRect(this.parser.boundingRect));
    await this.ext.fileHelper.writeData(`${this.ext.appDataPath}/${GcodeFileLayout.borderPath}`, program);
  }

  /**
   * The cross needs no manifest, so without an attachment nothing is written.
   */
  override async buildBorderManifest(): Promise<void> {
    if (this.isOnAttachment) await super.buildBorderManifest();
  }

  private get isOnAttachment(): boolean {
    return this.ext.config.usePermissions.uAxisMode.some((mode) => mode === this.parser.processMode);
  }

  crossBorder(box: Box): string {
    const { ext } = this;
    // A parser that is there already is used again. The data is processed only when there is none.
    const parser = ext.dataParser ?? this.preProcessGcodeData();
    const { gcodeHead: head, gcodeTail: tail } = buildLrHeadTail(
      parser,
      this.transformOptions(true, this.pageSettings),
    );
    // A power of 0 from the machine is kept, since only null or undefined gives way to the
    // default.
    const power = commandNumber(ext.deviceInfo.framePower ?? DEFAULT_FRAME_POWER, 'framePower');
    return crossBorder(box, { area: ext.getCurrentArea(ext.processingMode).current, power, head, tail });
  }
}

export class LR330Processor extends SabloMaxProcessor {
  protected override get isFrameFixed(): boolean {
    return false;
  }

  protected override async frameOf({ rect }: FrameSelection): Promise<string> {
    // The cast holds only as long as the laser pairs this processor with an LR330GcodeBuilder.
    return (this.ext.gcodeBuilder as LR330GcodeBuilder).crossBorder(boxOfRect(rect));
  }
}
