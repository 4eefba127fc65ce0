import type { Logger } from '@/common/log';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { withCheckKeys } from '../checks/guard';
import { type BorrowableLaser, type LaserStates, laserStates } from '../control/borrowed-states';
import type { LaserWith } from '../device/laser-with';

export type FillLight = 'fillLightBrightFront' | 'fillLightBrightBack';

/**
 * How the bed is lit: as the user has it, for marks that are looked for, or dark, so that nothing shows but the spot of
 * the measuring light or the trace of a laser.
 */
export type BedView = 'user' | 'marks' | 'spot' | 'trace';

/** The kind of the runs that light it otherwise than the user has it. */
export const OTHER_VIEW = 'view';

/** How the camera looks at the spot of the measuring light. */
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

/** The lights by which the camera sees, and how long it looks. */
export class CameraLights {
  protected readonly logger: Logger;
  protected readonly states: LaserStates;
  protected readonly spotView: SpotView = { exp: 10, stream: '0' };

  constructor(protected readonly ext: SeeingLaser) {
    this.logger = ext.createLogger('[相机]');
    this.states = laserStates(ext);
  }

  // How the bed is seen. A run borrows it, so that nothing stays dark.

  /** Until the user's view is back, also that of a measurement for which nobody waits any more. */
  protected otherView: Promise<unknown> = Promise.resolve();

  /** Changes the view until the work is done. */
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

  /** What is to be seen can be there without one of the changes; what the user has set comes back as a whole. */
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

  /** In percent. Without a name all lights of the machine are meant. */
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

  /** The machine keeps it, in percent. */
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

  /** The light in which marks on the bed are found, and back to that of the user. */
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
