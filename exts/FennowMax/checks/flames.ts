import { failureText } from '@/common/failure-text';
import { ToldOfJob } from '@/ext-framework/core/state/told-of-job';
import type { PartExt } from '../device/fennow-max-ext';
import { track } from '../track';

export const FlameLevel = { CLOSE: 0, LOW: 1, MID: 2, HIGH: 3 } as const;

/** At so much power and so little speed material may catch fire: in percent and mm/s, and in the manifest's units. */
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

/** The alarm for flames, without which a job that may set something on fire is asked about. */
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

  /** The native screens tell them of each job that they have made: the steps of a page's job before it no longer count. */
  async setNativeProcessingParams(params: unknown): Promise<void> {
    this.ext.steps.initProcessTask();
    this.nativeParams.set(params);
    await this.ext.programs
      .noteNative()
      .catch((error) => this.ext.logError('noteNative', failureText(error)));
  }

  checkIsFlammability(): boolean {
    if (this.isAlarmOn) return false;
    // They may be those of an earlier job: that one must not answer for a job of the page.
    if (this.nativeParams.get().some(burns(FLAMMABLE))) return true;
    const { againProcess, programs, steps, page } = this.ext;
    const { currentProcesses } = steps;
    // The steps are those of the design that was read last, which one that is run again is not.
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
