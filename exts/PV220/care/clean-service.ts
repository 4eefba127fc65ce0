import { ownEntry } from '@/common/records';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { findBusyKey, findOccupiedKey } from '../checks/busy';
import { waitForMode } from '../checks/settle';
import { wakeForMove } from '../checks/sleeping';
import {
  findWasteFault,
  getInkNotInPlaceMessage,
  isLidOpen,
  isWhiteStirCooldownBlocking,
} from '../checks/supplies';
import type { NozzleInspectionService } from '../inspection/nozzle-inspection';
import { uvBusyMessages } from '../model/busy-messages';
import { CleanKind } from '../model/hardware';
import { motionSpeedLimits, Z_ZERO } from '../model/limits';
import { CLEAN_MS, FIRST_FILL_MS } from '../model/open-constants';
import { absoluteMoveAndWait } from '../motion/absolute-move';
import { isCancellation } from '../motion/cancellation';
import { reportedFault, untilReported } from '../motion/reported';
import { idleCleaning } from '../state/clean-reports';
import type { UvPrinter } from '../uv-printer';
import { formatFailureReason } from './failure-reason';
import type { CleanOrder } from './guided-printer';

export type CleanResult =
  { success: true } | { success: false; reason: string; reasonArgs?: Record<string, unknown> };

export type CleanedPrinter = UvPrinter & {
  readonly services: { readonly nozzle: Pick<NozzleInspectionService, 'isRunning'> };
};

/** The kind of a run that only cleans. It goes on when the LAN is lost. */
export const CLEANING = 'cleaning';
export const careAndMove = { does: ['care', 'move'], waits: true } as const;
const TAG = '[pv220][clean]';
const NOT_BEGUN = 'device.pv220.cleaning_start_failed';
const FAILED = 'device.pv220.cleaning_failed';
const CLOSE_LID = 'device.pv220.close_lid_to_process';

/** After a step of a run, the printer's report that it rests may still be on its way. */
const REST_MS = 1000;

/** These fill the heads for the first time. */
const longKinds: readonly CleanKind[] = [CleanKind.INITIALIZATION, CleanKind.INITIAL_INK];

interface Refusal {
  /** The key of the text. */
  key?: string;
  /** Shown instead of the key's text. */
  text?: string;
  args?: Record<string, unknown>;
}

/** Cleans print heads. */
export class CleanService {
  constructor(private readonly ext: CleanedPrinter) {}

  /** Answers why the heads can't be cleaned. Fails only when the printer can't be asked at all. */
  async run(order: CleanOrder): Promise<CleanResult> {
    const { ext } = this;
    if (order.action === CleanKind.NOZZLE) {
      ext.logError(`${TAG} NOZZLE not supported in this phase (goes via PRX)`);
      return this.refuse({ key: 'device.pv220.not_supported' });
    }
    if (ext.isDeviceDisconnected()) raiseCommonError(CommonError.DISCONNECTED);
    const isCancelled = ext.runs.watchCancel(CLEANING);
    if (await wakeForMove(ext)) raiseCommonError(CommonError.DEVICE_SLEEPING);
    if (order.internal && !this.isInSession) {
      await waitForMode(ext, (mode) => !ownEntry(uvBusyMessages.clean, mode), REST_MS);
    }
    if (isCancelled()) return this.refuse({ key: NOT_BEGUN });
    const busy = this.findBusy(order);
    if (busy) return this.refuse(busy);
    // This cleaning is part of another run, and ends with it.
    if (ext.runs.isUnderWay()) return this.cleanUnlessFaulty(order);
    const clean = ({ signal }: MachineRun) => this.cleanUnlessFaulty({ signal, ...order });
    return ext.runs.during(CLEANING, clean, careAndMove).catch((error) => {
      // The cleaning was cancelled before its turn came.
      if (!isCancellation(error)) throw error;
      return this.refuse({ key: NOT_BEGUN });
    });
  }

  private async cleanUnlessFaulty(order: CleanOrder): Promise<CleanResult> {
    const { ext } = this;
    const refusal = await this.findFault(order);
    // Questions without an answer are no faults when the link is lost.
    if (ext.isDeviceDisconnected()) raiseCommonError(CommonError.DISCONNECTED);
    if (refusal) return this.refuse(refusal);
    const { action, head, signal } = order;
    ext.logInfo(`${TAG} start`, { action, head });
    try {
      if (!order.skipZReset) {
        if (!(await this.resetZAxisBeforeClean(signal))) return this.refuse({ key: NOT_BEGUN });
        // Somebody may have opened the lid meanwhile.
        if (ext.deviceInfo.lid === true) return this.refuse({ key: CLOSE_LID });
      }
      const failure = await this.clean(order);
      return failure ? this.refuse({ key: failure }) : { success: true };
    } finally {
      ext.updateDeviceInfo({ cleaningState: idleCleaning });
    }
  }

  private refuse({ key = '', text, args }: Refusal): CleanResult {
    const reason = text ?? formatFailureReason(this.ext, key, args);
    return { success: false, reason, ...(args && { reasonArgs: args }) };
  }

  /** The app's own measurements and calibrations make the printer report that it is busy. */
  private get isInSession(): boolean {
    return this.ext.inCalibrationSession || this.ext.inMeasureSession;
  }

  private findBusy({ internal }: CleanOrder): Refusal | undefined {
    const { ext } = this;
    if (ext.services.nozzle.isRunning()) {
      ext.logInfo(`${TAG} reject: nozzle inspection in progress`);
      return { key: 'device.pv220.nozzle_inspecting' };
    }
    if (internal && this.isInSession) return undefined;
    const { currentDeviceMode: currentMode = '' } = ext.deviceInfo;
    const busyKey = (internal ? findBusyKey : findOccupiedKey)(ext, 'clean');
    if (!busyKey) return undefined;
    ext.logInfo(`${TAG} device busy`, { currentMode, busyKey });
    return { key: busyKey };
  }

  private async findFault({ head }: CleanOrder): Promise<Refusal | undefined> {
    const { ext } = this;
    const text = await getInkNotInPlaceMessage(ext, { head });
    if (text) {
      ext.logInfo(`${TAG} reject: ink not in place`, text);
      return { text };
    }
    const wasteFault = await findWasteFault(ext);
    if (wasteFault) return { key: wasteFault };
    const { blocked, remainSec } = await isWhiteStirCooldownBlocking(ext);
    if (blocked) return { key: 'device.pv220.white_stir_cooldown_toast', args: { remainSec } };
    if (!(await isLidOpen(ext))) return undefined;
    ext.logInfo(`${TAG}[DBG-LID] reject: lid opened, 请先关盖`);
    return { key: CLOSE_LID };
  }

  /** If the plate isn't lowered, the head is dragged over what lies on it. */
  async resetZAxisBeforeClean(signal?: AbortSignal): Promise<boolean> {
    const { ext } = this;
    try {
      await absoluteMoveAndWait(ext, { z: Z_ZERO, f: motionSpeedLimits.LIMIT_SPEED_1200 }, signal);
      return true;
    } catch (error) {
      ext.logError(`${TAG} z-axis reset before clean failed`, error);
      return false;
    }
  }

  /** Answers the key of the reason when the cleaning has failed. */
  private async clean({ action, head, signal }: CleanOrder): Promise<string | undefined> {
    const { ext } = this;
    const ms = longKinds.includes(action) ? FIRST_FILL_MS : CLEAN_MS;
    let failure = NOT_BEGUN;
    try {
      const push = await untilReported(ext, { topic: 'CLEAN_RESULT', ms, work: 'Clean' }, async () => {
        signal?.throwIfAborted();
        await ext.apis!.cleanPrintHead({ data: { action, head } });
        failure = FAILED;
      });
      const fault = reportedFault(push);
      if (fault) {
        ext.logError(`${TAG} result failed`, fault, push);
        return FAILED;
      }
      ext.logInfo(`${TAG} success`, { action, head });
      return undefined;
    } catch (error) {
      ext.logError(`${TAG} wait/http failed`, error);
      return failure;
    }
  }
}
