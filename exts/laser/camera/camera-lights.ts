import type { Logger } from '@/common/log';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { withCheckKeys } from '../checks/guard';
import { type BorrowableLaser, type LaserStates, laserStates } from '../control/borrowed-states';
import type { LaserWith } from '../device/laser-with';

export type FillLight = 'fillLightBrightFront' | 'fillLightBrightBack';

/**
 * How the bed is lit: as the user wants it, so that marks can be found, or dark. Then only the spot of the measuring light
 * or the trace of a laser is visible.
 */
export type BedView = 'user' | 'marks' | 'spot' | 'trace';

/** The kind of run that changes the light of the bed for a while. */
export const OTHER_VIEW = 'view';

/** The camera's settings for the spot of the measuring light. */
export interface SpotView {
  exp: number;
  exp_time?: number;
  stream: string;
}

const whileNotFocusing = withCheckKeys('focus');

export type SeeingLaser = BorrowableLaser &
  LaserWith<
    | 'calibrationFiles'
    | 'consistencyCalibration'
    | 'isCostReduction'
    | 'isFrame'
    | 'isSleep'
    | 'jobHeight'
    | 'md'
    | 'needHalfResolution'
    | 'reader'
    | 'showGapModal'
    | 'snResourcePath'
    | 'subType'
    | 'utils'
  >;

/** Controls the lights and the exposure for the camera. */
export class CameraLights {
  protected readonly logger: Logger;
  protected readonly states: LaserStates;
  protected readonly spotView: SpotView = { exp: 10, stream: '0' };

  constructor(protected readonly ext: SeeingLaser) {
    this.logger = ext.createLogger('[相机]');
    this.states = laserStates(ext);
  }

  // The light of the bed. Only runs change it, as their end always restores it.

  /** Settles when the user's light is back, also after a measurement that nobody waits for any more. */
  protected otherView: Promise<unknown> = Promise.resolve();

  /** Changes the light until the work is done. */
  withView<T>(view: BedView, work: () => Promise<T>): Promise<T> {
    const seen = this.borrowView(view, work);
    this.otherView = Promise.allSettled([this.otherView, seen]);
    return seen;
  }

  private async borrowView<T>(view: BedView, work: () => Promise<T>): Promise<T> {
    const run = this.ext.runs.begin(OTHER_VIEW, { second: 'beside' });
    try {
      await run.borrow(this.states.bedView, view);
      return await work();
    } finally {
      await run.end().catch((error) => this.logger.error('the bed is not lit again', error));
    }
  }

  /** If a change fails, the picture may still show what is needed. But the user's own light has to come back completely. */
  async showBed(view: BedView): Promise<void> {
    const changes = await Promise.allSettled(this.changesTo(view));
    const refused = changes.find(({ status }) => status === 'rejected') as PromiseRejectedResult | undefined;
    if (!refused) return;
    this.logger.error('showBed', view, refused.reason);
    if (view === 'user') throw refused.reason;
  }

  protected changesTo(view: BedView): Promise<unknown>[] {
    const { control } = this.ext;
    if (view === 'marks') return [this.alterFillLight()];
    if (view === 'trace') return [this.turnLightAction(0), control.controlRedLed(false)];
    if (view === 'user') return [this.resetExposure(), this.lightForUser(), control.controlRedLed(true)];
    const { exp, stream, exp_time } = this.spotView;
    return [
      this.controlExposure(exp, stream, exp_time),
      this.turnLightAction(0),
      control.controlRedLed(false),
    ];
  }

  private async resetExposure(): Promise<void> {
    for (const stream of new Set(['0', this.spotView.stream])) await this.controlExposure(0, stream);
  }

  private lightForUser(): Promise<unknown> {
    const { config, deviceInfo } = this.ext;
    return config.fillLightNumber === 2
      ? this.alterFillLight(false)
      : this.turnLightAction(deviceInfo.fillLight ?? 0);
  }

  controlExposure(exp = 0, stream = '0', exp_time?: number): Promise<unknown> {
    const { cameraNumber, exposesByStream } = this.ext.config;
    const byStream = { exp, stream, ...(exp_time !== undefined && { exp_time }) };
    return this.ext.apis!.exposure!(
      cameraNumber === 1 && !exposesByStream ? { data: { value: exp } } : { params: byStream },
    );
  }

  /** In percent. Without a name, this is for all lights of the machine. */
  turnLightAction(percent: number, light?: FillLight): Promise<unknown> {
    const { config, utils, apis } = this.ext;
    const value = utils.convertingLight(percent);
    const lights =
      config.fillLightNumber === 1
        ? { idx: 0, value }
        : {
            ...(light !== 'fillLightBrightBack' && { front: value }),
            ...(light !== 'fillLightBrightFront' && { back: value }),
          };
    return apis!.turnLight!({ data: { action: 'set_bri', ...lights } });
  }

  /** In percent. The machine stores it. */
  async setFillLight(percent: number, light: FillLight = 'fillLightBrightBack'): Promise<void> {
    const { ext } = this;
    if (ext.config.fillLightNumber === 1) {
      await whileNotFocusing.run(ext, async () => {
        await this.store('fillLightBrightness', percent);
        await this.turnLightAction(percent);
      });
    } else if (ext.deviceInfo.currentStatus !== 'AUTOFOCUS') {
      await this.store(light, percent);
      await this.turnLightAction(percent, light);
    }
  }

  private async store(key: 'fillLightBrightness' | FillLight, percent: number): Promise<void> {
    const isStored = await this.ext.deviceSettings.updateDeviceConfigKV({
      [key]: this.ext.utils.convertingLight(percent),
    });
    if (!isStored) raiseCommonError(CommonError.OPERATION_FAIL);
  }

  /** Switches to the light in which marks are found, or back to the user's. */
  async alterFillLight(isCalibrating = true): Promise<void> {
    const { config, deviceInfo } = this.ext;
    if (config.fillLightNumber !== 2) return;
    const { fillLightBrightFront = 0, fillLightBrightBack = 0 } = deviceInfo;
    const lights = isCalibrating ? config.calibrationLight : { fillLightBrightFront, fillLightBrightBack };
    for (const [light, percent] of Object.entries(lights)) {
      await this.turnLightAction(percent, light as FillLight);
    }
  }
}
