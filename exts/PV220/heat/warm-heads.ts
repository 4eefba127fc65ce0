import { watch } from 'vue';
import type { Logger } from '@/common/log';
import { LateWork } from '@/ext-framework/core/runs/late-work';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { tellUntilAnswered } from '@/ext-framework/core/runs/tell-until-answered';
import { StoredRecords } from '../../printer-core/stored-records';
import { isPrinting } from '../calibration/checks';
import { UvDeviceState } from '../model/device-states';
import { HeadSelector } from '../model/hardware';
import type { UvPrinter } from '../uv-printer';
import { startHeating, stopHeating } from './heating';

const HEADS = { id: 'all' };
/** Between two attempts to cool heads that nobody needs. */
const COOL_AGAIN_MS = 10_000;

/** The heads that this app has warmed up, and cools again once nobody needs them warm. */
export class WarmHeads {
  /** Stored, as the heads also have to be cooled after a restart of the app. */
  private readonly heated: StoredRecords<typeof HEADS>;
  private readonly orders = new StoppableOrders(
    new LateWork(() => (this.isNeeded ? false : undefined), { countOrders: () => this.ext.turns.count }),
  );
  /** The heads were heated more than any print needs, as for a test. */
  private isOverheated = false;
  /** Ends the wait of a printer that the user has left while its heads still had to be warm. */
  private endWaitToCool = () => {};

  constructor(
    private readonly ext: UvPrinter,
    private readonly log: Pick<Logger, 'error'>,
  ) {
    this.heated = new StoredRecords(ext, 'heatedHeads');
  }

  /** Also true for a print that is still being sent, and while the heads are cared for before a print. */
  private get hasPrint(): boolean {
    const { taskQueue } = this.ext;
    return taskQueue.isBringingPrint || taskQueue.deviceProTasks.length > 0 || isPrinting(this.ext);
  }

  private get isNeeded(): boolean {
    return this.hasPrint || this.ext.processManager.isStarting;
  }

  /** During a print all heads stay warm, as one that isn't chosen may be printing. */
  heat(headType = 0, targetOverride?: number): Promise<void> {
    this.comeBack();
    this.heated.put(HEADS);
    this.isOverheated = targetOverride !== undefined;
    const heads = this.hasPrint ? HeadSelector.ALL : headType;
    return this.orders.send(() => startHeating(this.ext, heads, targetOverride));
  }

  /**
   * Giving up the next print must not cool the heads of the running one. The order is repeated until the printer answers.
   */
  async cool(): Promise<void> {
    if (this.hasPrint) return this.isOverheated ? this.heat() : undefined;
    this.comeBack();
    const { endWaitToCool } = this;
    // The user may want the heads warm again meanwhile.
    const isMeant = () => endWaitToCool === this.endWaitToCool;
    const tell = () => stopHeating(this.ext);
    try {
      await this.orders.cancel(() => tellUntilAnswered(tell, () => isMeant() && !this.isNeeded));
    } catch (error) {
      if (isMeant()) this.waitToCool();
      throw error;
    }
    if (isMeant()) this.heated.remove(HEADS.id);
  }

  /** To be called when the user leaves the printer: its heads would stay warm, also after a print or a lost link. */
  coolUnused(): Promise<void> | undefined {
    this.comeBack();
    if (!this.heated.all.length) return undefined;
    // Until the printer has told its mode, it may be printing.
    if (this.ext.deviceInfo.currentDeviceMode && !this.isNeeded) return this.cool();
    this.waitToCool();
    return undefined;
  }

  private waitToCool(): void {
    const { ext } = this;
    const look = () => {
      if (ext.deviceInfo.currentDeviceMode === UvDeviceState.IDLE) void this.coolAtRest();
    };
    const stopWatching = watch(
      () => [
        ext.deviceInfo.currentDeviceMode,
        ext.deviceInfo.currentStatus,
        // A start may fail, and then the heads can be cooled.
        ext.processManager.isStarting,
      ],
      look,
    );
    // A resting printer that has refused the order may report nothing new, so this looks again from time to time.
    const looks = setInterval(look, COOL_AGAIN_MS);
    this.endWaitToCool = () => {
      stopWatching();
      clearInterval(looks);
    };
  }

  /** A print that is about to begin shows only in the printer's queue. */
  private async coolAtRest(): Promise<void> {
    const { endWaitToCool } = this;
    try {
      await this.ext.taskQueue.readTasks();
      if (endWaitToCool === this.endWaitToCool) await this.coolUnused();
    } catch (error) {
      this.log.error('the heads stay warm', error);
    }
  }

  /** The user is back at the printer, so the heads need not be cooled. */
  comeBack(): void {
    this.endWaitToCool();
    this.endWaitToCool = () => {};
  }
}
