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
  /** Also an app that was started anew has to cool them. */
  private readonly heated: StoredRecords<typeof HEADS>;
  private readonly orders = new StoppableOrders(
    new LateWork(() => (this.isNeeded ? false : undefined), { countOrders: () => this.ext.turns.count }),
  );
  /** To a heat that no print needs, as for a test. */
  private isOverheated = false;
  /** The printer was left with warm heads that it still needed. */
  private endWaitToCool = () => {};

  constructor(
    private readonly ext: UvPrinter,
    private readonly log: Pick<Logger, 'error'>,
  ) {
    this.heated = new StoredRecords(ext, 'heatedHeads');
  }

  /** Also one that is still sent, or for which the printer cares for its heads. */
  private get hasPrint(): boolean {
    const { taskQueue } = this.ext;
    return taskQueue.isBringingPrint || taskQueue.deviceProTasks.length > 0 || isPrinting(this.ext);
  }

  private get isNeeded(): boolean {
    return this.hasPrint || this.ext.processManager.isStarting;
  }

  /** Beside a print all heads stay warm: one that isn't chosen may be printing. */
  heat(headType = 0, targetOverride?: number): Promise<void> {
    this.comeBack();
    this.heated.put(HEADS);
    this.isOverheated = targetOverride !== undefined;
    const heads = this.hasPrint ? HeadSelector.ALL : headType;
    return this.orders.send(() => startHeating(this.ext, heads, targetOverride));
  }

  /** Whoever gives up the next print takes no warmth from the one that runs. What the printer has not heard is repeated. */
  async cool(): Promise<void> {
    if (this.hasPrint) return this.isOverheated ? this.heat() : undefined;
    this.comeBack();
    const { endWaitToCool } = this;
    // Somebody may want them warm again.
    const isMeant = () => endWaitToCool === this.endWaitToCool;
    const tell = () => stopHeating(this.ext);
    try {
      await this.orders.cancel(() => tellUntilAnswered(tell, () => isMeant() && !this.isNeeded));
    } catch (error) {
      if (isMeant()) this.waitToCool();
      throw error;
    }
    this.heated.remove(HEADS.id);
  }

  /** The printer is left: its heads would stay warm, behind a print or a lost link as well. */
  coolUnused(): Promise<void> | undefined {
    this.comeBack();
    if (!this.heated.all.length) return undefined;
    // Until it has told what it is at it may be printing.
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
        // A start may come to nothing.
        ext.processManager.isStarting,
      ],
      look,
    );
    // One that rests may tell nothing new behind an order that it has refused.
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

  /** Its user is back. */
  comeBack(): void {
    this.endWaitToCool();
    this.endWaitToCool = () => {};
  }
}
