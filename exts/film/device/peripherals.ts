import type { ApiOperation } from '@/ext-framework/contract/device-api';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import type { FilmInfo } from '../film-info';
import type { FilmPrinter } from '../film-printer';
import { attempt } from './attempt';

/** How fast the roaster moves its powder; the second kind runs backwards. */
const POWDER_SPEED = { loop: 380, other: -20 };

type EquippedPrinter = Pick<
  FilmPrinter,
  'apis' | 'isCuttingFlag' | 'isMovePapelFlag' | 'isDeviceAvailable' | 'updateDeviceInfo' | 'logError'
>;

/** Film, knife, roaster, light and sound of a film printer. */
export class Peripherals {
  /** Both go on until they are stopped. */
  private readonly feeding = new StoppableOrders();
  private readonly powdering = new StoppableOrders();

  constructor(private readonly ext: EquippedPrinter) {}

  async knifeReset(): Promise<void> {
    const { ext } = this;
    if (!ext.isDeviceAvailable({ action: 'cutting' })) return;
    // The printer's notice may come before its answer.
    ext.isCuttingFlag = true;
    const isTaken = await attempt(ext, 'peripheralKnife', () => ext.apis!.processingKnifeReset());
    if (!isTaken) ext.isCuttingFlag = false;
  }
  async papelDetection(): Promise<void> {
    const { ext } = this;
    if (!ext.isDeviceAvailable({ action: 'deviceSelfCheck' })) return;
    const data = { action: 'start', type: 'filmMoveTest' };
    ext.isMovePapelFlag = await attempt(ext, 'filmMoveTest', () => ext.apis!.paperDetection({ data }));
  }

  /** At no speed it stops. */
  roasterFeedPapel(value: number): Promise<unknown> {
    const feed = () => this.ext.apis!.motionAlwaysGo({ data: { axis: 'film', dir: 1, value } });
    return value ? this.feeding.send(feed) : this.feeding.cancel(feed);
  }
  roasterStopMotion(): Promise<unknown> {
    return this.roasterFeedPapel(0);
  }
  powderLoop(action: string, type: string): Promise<unknown> {
    const speed = type === 'loop' ? POWDER_SPEED.loop : POWDER_SPEED.other;
    const value = action === 'start' ? speed : 0;
    const loop = () => this.ext.apis!.powderLoop({ data: { action: 'set_speed', type, value } });
    return value ? this.powdering.send(loop) : this.powdering.cancel(loop);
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

  /** What pages show changes once the printer has taken it. */
  private async set(fields: FilmInfo, send: ApiOperation, data: object): Promise<void> {
    await send({ data });
    this.ext.updateDeviceInfo(fields);
  }
}
