import { singleFlight } from '@/common/timing';
import type { ApiOperation } from '@/ext-framework/contract/device-api';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import type { FilmInfo } from '../film-info';
import type { FilmPrinter } from '../film-printer';
import { attempt } from './attempt';
import { Drive, filmFeed, lateMotion, latePowder, powderFlow } from './drive';

/** How fast the roaster moves its powder; the second kind runs backwards. */
const POWDER_SPEED = { loop: 380, other: -20 };

/** Film, knife, roaster, light and sound of a film printer. */
export class Peripherals {
  private readonly film: Drive;
  private readonly powder = new Map<string, Drive>();

  constructor(private readonly ext: FilmPrinter) {
    this.film = new Drive(ext, filmFeed(ext), lateMotion(ext, 'BUSY_ROASTER_FEED_EJECT'));
  }

  /**
   * A second tap would be refused, and that refusal would count for the first order, too: the user would never hear that the
   * knife is back.
   */
  readonly knifeReset = singleFlight(async (): Promise<void> => {
    const { ext } = this;
    if (!ext.isDeviceAvailable({ action: 'cutting' })) return;
    // Set before the order: the printer's notice may come before its answer, or without one.
    ext.isCuttingFlag = true;
    await ext.apis!.processingKnifeReset().catch((error) => {
      ext.logError('peripheralKnife', error);
      if (isNotTaken(error)) ext.isCuttingFlag = false;
    });
  });
  async papelDetection(): Promise<void> {
    const { ext } = this;
    if (!ext.isDeviceAvailable({ action: 'deviceSelfCheck' })) return;
    const data = { action: 'start', type: 'filmMoveTest' };
    ext.isMovePapelFlag = await attempt(ext, 'filmMoveTest', () => ext.apis!.paperDetection({ data }));
  }

  /** A speed of 0 stops it. */
  roasterFeedPapel(value: number): Promise<void> {
    return value ? this.film.start(value) : this.film.stop();
  }
  roasterStopMotion(): Promise<void> {
    return this.film.stop();
  }
  powderLoop(action: string, type: string): Promise<void> {
    const drive =
      this.powder.get(type) ?? new Drive(this.ext, powderFlow(this.ext, type), latePowder(this.ext));
    this.powder.set(type, drive);
    if (action !== 'start') return drive.stop();
    return drive.start(type === 'loop' ? POWDER_SPEED.loop : POWDER_SPEED.other);
  }
  setHeaterTemp(heaterTempConf: number | string): Promise<void> {
    const data = { action: 'setTemp', value: Number(heaterTempConf) };
    return this.set({ heaterTempConf }, this.ext.apis!.setRoaster, data);
  }

  setFillLight(filllight: number | string): Promise<void> {
    const data = { action: 'set_bri', id: 'camera', value: Number(filllight) };
    return this.set({ filllight }, this.ext.apis!.setFillLight, data);
  }
  setSpeaker(speakerVolume: number | string): Promise<void> {
    const data = { mode: 'audio', action: 'set_volume', val: Number(speakerVolume) };
    return this.set({ speakerVolume }, this.ext.apis!.setSpeaker, data);
  }

  /** The pages show the new value only after the printer has taken it. */
  private async set(fields: FilmInfo, send: ApiOperation, data: object): Promise<void> {
    await send({ data });
    this.ext.updateDeviceInfo(fields);
  }
}
