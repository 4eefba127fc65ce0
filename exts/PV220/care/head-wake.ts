import { ORDER_LAPSED } from '@/ext-framework/contract/orders';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { LINK_LOST_KEY } from '../calibration/failures';
import { findOccupiedKey } from '../checks/busy';
import { findWasteFault, getInkNotInPlaceMessage, isLidOpen, readMaintenanceTanks } from '../checks/supplies';
import { initUVDeviceInfo } from '../device/readings';
import { type HeadSelector, MoisturizingSwitch } from '../model/hardware';
import { motionSpeedLimits, Z_ZERO } from '../model/limits';
import { absoluteMoveAndWait } from '../motion/absolute-move';
import { reportedFault, untilReported } from '../motion/reported';
import type { UvPrinter } from '../uv-printer';
import { CLEANING, careAndMove } from './clean-service';
import { formatFailureReason } from './failure-reason';
import { type HeadNumber, headsOf } from './guide-heads';
import { missingLiquid } from './moisturizing-liquid';

export interface HeadWakeRequest {
  head: HeadSelector;
  switchStatus?: MoisturizingSwitch;
}

export type HeadWakeResult = { success: true } | { success: false; reason: string };

const TAG = '[pv220][moisturizing]';
/**
 * Ink has to replace the moisturizing liquid, or the other way round, which takes about three minutes. For both heads, the
 * native screens wait twice as long as this.
 */
const SWITCH_MS = 300_000;

const failureKeys: Readonly<Record<MoisturizingSwitch, string>> = {
  [MoisturizingSwitch.SLEEP]: 'device.pv220.head_sleep_failed',
  [MoisturizingSwitch.WAKE]: 'device.pv220.printhead_abnormal_wake',
};

/** Puts heads to sleep in their moisturizing liquid, and wakes them. */
export class HeadWakeService {
  /** True while heads are put to sleep one after the other, which takes minutes. */
  isParking = false;

  constructor(private readonly ext: UvPrinter) {}

  async run({ head, switchStatus = MoisturizingSwitch.WAKE }: HeadWakeRequest): Promise<HeadWakeResult> {
    const { ext } = this;
    if (ext.isDeviceDisconnected()) return this.fail(LINK_LOST_KEY);
    const busy = findOccupiedKey(ext, 'clean');
    if (busy) return this.fail(busy);
    const switchHeads = (run: MachineRun) => {
      this.isParking = switchStatus === MoisturizingSwitch.SLEEP;
      return this.switchHeads(head, switchStatus, run).finally(() => {
        this.isParking = false;
        // All screens show which heads sleep, and how much liquid is left.
        void initUVDeviceInfo(ext);
      });
    };
    return ext.runs.during(CLEANING, switchHeads, careAndMove);
  }

  private async switchHeads(
    head: HeadSelector,
    switchStatus: MoisturizingSwitch,
    { signal, turn }: MachineRun,
  ): Promise<HeadWakeResult> {
    const { ext } = this;
    const roads = headsOf(ext.deviceInfo.sku).filter((road) => !head || road === head);
    const refusal = await this.findRefusal(head, roads, switchStatus);
    if (refusal) return this.fail(refusal);
    ext.logInfo(`${TAG} start`, { head, roads, switchStatus });
    try {
      if (!roads.length) throw new Error('the printer has no such head');
      // As for a cleaning, the heads leave their place, and a capture may have left the plate up.
      await absoluteMoveAndWait(ext, { z: Z_ZERO, f: motionSpeedLimits.LIMIT_SPEED_1200 }, signal);
      for (const road of roads) await this.switchRoad(road, switchStatus, signal);
      return { success: true };
    } catch (error) {
      ext.logError(`${TAG} failed`, error);
      if (ext.isDeviceDisconnected()) return this.fail(LINK_LOST_KEY);
      return this.fail(turn?.hasLapsed ? ORDER_LAPSED : failureKeys[switchStatus]);
    }
  }

  /** Answers a key or, for the ink, a text. */
  private async findRefusal(
    head: HeadSelector,
    roads: readonly HeadNumber[],
    switchStatus: MoisturizingSwitch,
  ): Promise<string | undefined> {
    const { ext } = this;
    if (await isLidOpen(ext)) return 'device.pv220.close_lid_to_process';
    if (switchStatus === MoisturizingSwitch.SLEEP) {
      return missingLiquid((await readMaintenanceTanks(ext)).moisturizing, roads);
    }
    return (await findWasteFault(ext)) ?? getInkNotInPlaceMessage(ext, { head });
  }

  private fail(reason: string): HeadWakeResult {
    return { success: false, reason: formatFailureReason(this.ext, reason) };
  }

  private async switchRoad(
    inkRoad: HeadNumber,
    switchStatus: MoisturizingSwitch,
    signal: AbortSignal,
  ): Promise<void> {
    const { ext } = this;
    signal.throwIfAborted();
    // The lid may have been opened since the checks, or while the other head was switched.
    if (ext.deviceInfo.lid === true) throw new Error('the lid was opened');
    const push = await untilReported(ext, { topic: 'CLEAN_RESULT', ms: SWITCH_MS, work: 'Clean' }, () =>
      ext.apis!.switchMoisturizingInk({ data: { inkRoad, switchStatus } }),
    );
    const fault = reportedFault(push);
    if (fault) throw new Error(`ink road ${inkRoad}: ${fault}`);
  }
}
