import type { WalkBorderParams } from '@/gcode/job/types';
import { mapPower } from '@/gcode/series/lr/frame-power';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { SabloMaxGcodeBuilder } from './gcode-builder';
import { SabloMaxProcessor } from './processor';
import { resolveCurrentCanvas } from './project-canvas';

const FRAME_SPEED = 12_000;

export class LR360GcodeBuilder extends SabloMaxGcodeBuilder {
  /** A cold laser needs more power to be seen. */
  override getWalkBorderParams(): WalkBorderParams {
    const { deviceInfo, walkBorderParams } = this.ext;
    const power = mapPower(deviceInfo.blueLaserTemp, walkBorderParams.power);
    return { power, speed: FRAME_SPEED, mode: 'rect' };
  }
}

type LR360 = SabloMaxDevice & { getBlueLaserNTC(): Promise<unknown> };

export class LR360Processor extends SabloMaxProcessor {
  declare protected readonly ext: LR360;

  constructor(ext: LR360) {
    super(ext);
  }

  /** The generator frames by the laser's temperature. */
  override async beforeGenerate(): Promise<void> {
    await this.ext.getBlueLaserNTC();
  }

  protected override async beforeUploadGcode(): Promise<void> {
    this.ext.getAccessoriesUsage();
    await this.refreshLightUsedForTask();
    this.preHeat();
  }

  /** Whoever has set the lights of this job himself knows them best. */
  private async refreshLightUsedForTask(): Promise<void> {
    const { ext, logger } = this;
    if (ext.consumeTaskLightInjection()) return;
    const before = Object.keys(ext.lightUsed);
    const { lights } = await resolveCurrentCanvas(ext.canvasId, logger);
    if (lights.length === 0) {
      logger.log('[processor] 画布推不出光源，lightUsed 保持现值', before);
      return;
    }
    ext.getAccessoriesUsage({ light: Object.fromEntries(lights.map((light) => [light, true as const])) });
    logger.log('[processor] lightUsed 已按当前画布刷新', before, lights);
  }

  /** The red laser is warmed up and switched on ahead of its job. */
  preHeat(): void {
    const { ext } = this;
    const needPreheat = Boolean(ext.lightUsed.red);
    ext.setConfigs({ data: { alias: 'config', type: 'user', kv: { needPreheat } } });
    if (!needPreheat || !ext.connected) return;
    const data = { action: 'light_source', switch: 'red', power: 0 };
    ext.apis!.focusControl!({ data }).catch((error) => this.logger.error('light source', error));
  }
}
