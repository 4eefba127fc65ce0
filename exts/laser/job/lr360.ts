import { askTwice } from '@/common/timing';
import { sendSettings, userConfig } from '@/ext-framework/core/base/write-settings';
import type { WalkBorderParams } from '@/gcode/job/types';
import { mapPower } from '@/gcode/series/lr/frame-power';
import { SabloMaxGcodeBuilder } from './gcode-builder';
import { SabloMaxProcessor } from './processor';
import { resolveCurrentCanvas } from './project-canvas';

const FRAME_SPEED = 12_000;

export class LR360GcodeBuilder extends SabloMaxGcodeBuilder {
  /** A cold blue laser needs more power to be visible. */
  override getWalkBorderParams(): WalkBorderParams {
    const { deviceInfo, walkBorderParams } = this.ext;
    const power = mapPower(deviceInfo.blueLaserTemp, walkBorderParams.power);
    return { power, speed: FRAME_SPEED, mode: 'rect' };
  }
}

export class LR360Processor extends SabloMaxProcessor {
  protected override async beforeUploadGcode(signal: AbortSignal): Promise<void> {
    await this.refreshLightUsedForTask();
    if (!signal.aborted) await this.preHeat(signal);
  }

  /** For a job that was made elsewhere, the lights of the open canvas count, unless others were given. */
  private async refreshLightUsedForTask(): Promise<void> {
    const { ext, logger } = this;
    if (ext.jobUsage.consumeTaskLightInjection() || ext.programs.design) return;
    const before = Object.keys(ext.lightUsed);
    const { lights } = await resolveCurrentCanvas(ext.canvasId, logger);
    if (lights.length === 0) {
      logger.log('[processor] 画布推不出光源，lightUsed 保持现值', before);
      return;
    }
    ext.jobUsage.takeLights(lights);
    logger.log('[processor] lightUsed 已按当前画布刷新', before, lights);
  }

  /** Warms up the red laser and switches it on before its job. */
  async preHeat(signal = this.untilNextJob.signal): Promise<void> {
    const { ext, logger } = this;
    const data = userConfig.data({ needPreheat: Boolean(ext.lightUsed.red) });
    // A cold laser would mark the first parts too faintly.
    const told = askTwice(async () => {
      signal.throwIfAborted();
      await sendSettings(ext, { data });
    });
    this.setLightSource();
    const isUnwanted = new Promise<void>((resolve) => {
      signal.addEventListener('abort', () => resolve(), { once: true });
    });
    await Promise.race([told.catch((error) => logger.error('preheat', error)), isUnwanted]);
  }

  setLightSource(): void {
    const { ext, logger } = this;
    if (!ext.lightUsed.red || !ext.connected) return;
    const data = { action: 'light_source', switch: 'red', power: 0 };
    ext.apis!.focusControl!({ data }).catch((error) => logger.error('light source', error));
  }
}
