import { failureText } from '@/common/failure-text';
import { ToldOfJob } from '@/ext-framework/core/state/told-of-job';
import type { PartExt } from '../device/fennow-max-ext';
import { track } from '../track';

export const FlameLevel = { CLOSE: 0, LOW: 1, MID: 2, HIGH: 3 } as const;

/** From this power on, and up to this speed, material may catch fire: in percent and mm/s, and in the manifest's units. */
const FLAMMABLE = { power: 90, speed: 10 };
const FLAMMABLE_ROW = { power: 900, speed: 600 };
const FLAME_THRESHOLDS = { flameLevel1ValueL: 0.3, flameLevel1ValueH: 0.2 };

/** Of one laser element of a job that the native side has made. */
interface NativeParams {
  power?: number;
  speed?: number;
}

const burns = (limits: typeof FLAMMABLE) => {
  return ({ power, speed }: { power?: unknown; speed?: unknown }) =>
    Number(power ?? 0) >= limits.power && Number(speed ?? 0) <= limits.speed;
};

/** The machine's alarm for flames. While it is off, the user is asked before a job that may set something on fire. */
export class Flames {
  readonly nativeParams: ToldOfJob<NativeParams>;

  constructor(
    private readonly ext: PartExt<
      | 'againProcess'
      | 'id'
      | 'instanceId'
      | 'processing'
      | 'programs'
      | 'setConfigs'
      | 'settings'
      | 'steps'
      | 'storage'
    >,
  ) {
    this.nativeParams = new ToldOfJob(ext, 'nativeParams');
  }

  get isAlarmOn(): boolean {
    return (this.ext.deviceInfo.flameLevelHLSelect ?? 0) > 0;
  }

  async setAlarm(flameLevelHLSelect: number = FlameLevel.LOW): Promise<void> {
    await this.ext.settings.updateDeviceConfig({ flameLevelHLSelect });
    track('fireAlarmSwitch', { type: flameLevelHLSelect === FlameLevel.CLOSE ? 'off' : 'on' });
  }

  setFireRange(): void {
    const { flameLevel1ValueL, flameLevel1ValueH } = this.ext.deviceInfo;
    const isSet =
      flameLevel1ValueL === FLAME_THRESHOLDS.flameLevel1ValueL &&
      flameLevel1ValueH === FLAME_THRESHOLDS.flameLevel1ValueH;
    if (!isSet) this.ext.setConfigs({ data: { alias: 'config', type: 'user', kv: FLAME_THRESHOLDS } });
  }

  /**
   * The native screens call this for each job that they have made. The steps of the page's last job no longer count then.
   */
  async setNativeProcessingParams(params: unknown): Promise<void> {
    this.ext.steps.initProcessTask();
    this.nativeParams.set(params);
    await this.ext.programs
      .noteNative()
      .catch((error) => this.ext.logError('noteNative', failureText(error)));
  }

  checkIsFlammability(): boolean {
    if (this.isAlarmOn) return false;
    // These may belong to an earlier job, so harmless values don't mean that the page's job is harmless, too.
    if (this.nativeParams.get().some(burns(FLAMMABLE))) return true;
    const { againProcess, programs, steps, page } = this.ext;
    const { currentProcesses } = steps;
    // The steps belong to the design that was read last, and not to a job that is run again.
    if (againProcess || currentProcesses.length === 0) {
      const isFlammable = burns(FLAMMABLE);
      const parts = programs.design?.elementsData ?? [];
      return parts.some(({ processingParams: { power, speed } }) => isFlammable({ power, speed }));
    }
    return currentProcesses
      .filter(({ processHead }) => processHead === 'LASER')
      .some(({ groupKey }) => (page.processing.processListData[groupKey] ?? []).some(burns(FLAMMABLE_ROW)));
  }
}
