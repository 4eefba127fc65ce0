import { failureText } from '@/common/failure-text';
import { pause, startLimit, withTimeout } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { mayBeRefusal, UnansweredError } from '@/ext-framework/core/errors/order-failures';
import { LateWork, ON_ITS_WAY_MS } from '@/ext-framework/core/runs/late-work';
import { tellUntilNextOrder } from '@/ext-framework/core/runs/tell-until-answered';
import { askByEveryRoad, type Road } from '@/ext-framework/processing/delivery/roads';
import { waitForMode } from '../checks/settle';
import { UvDeviceState } from '../model/device-states';
import type { UvPrinter } from '../uv-printer';

export type Halt = 'stopMotion' | 'stopScan' | 'cancelMeasure' | 'cancelCalibration' | 'whiteInkCycle';

/** The user who has pressed "stop" stands beside the printer, and has to know soon when it doesn't answer. */
const ANSWER_MS = 8000;
/** The printer may first end a pass or a scan, and be slow to report that. */
const REST_MS = 8000;
const LOOK_MS = 2000;
/** The pause before a refused stop is sent once more. */
const AGAIN_MS = 500;
const moving: readonly string[] = [UvDeviceState.MOTION, UvDeviceState.SCAN];
/** The modes that the printer must have left after it has answered a stop. What the other stops end may take longer. */
const ended: Readonly<Partial<Record<Halt, readonly string[]>>> = {
  stopMotion: moving,
  whiteInkCycle: [UvDeviceState.CLEAN],
};

/** After these, the printer may bring its heads home, which a stop of the head would interrupt. */
const homing: readonly Halt[] = ['cancelCalibration', 'whiteInkCycle'];

type MovingPrinter = Pick<UvPrinter, 'deviceInfo' | 'turns'>;
const isMoving = ({ deviceInfo }: MovingPrinter) => moving.includes(deviceInfo.currentDeviceMode ?? '');
const headWorks = new WeakMap<MovingPrinter, LateWork>();

/** What the printer was told to do with its head. It may begin that only after the stop. */
export function headWorkOf(ext: MovingPrinter): LateWork {
  const options = { countOrders: () => ext.turns.count };
  const work = headWorks.get(ext) ?? new LateWork(() => isMoving(ext), options);
  headWorks.set(ext, work);
  return work;
}

/** How soon after a cancel the printer reports the end of what it was doing, in ms. */
export const LEFT_OFF_MS = 1000;
/** Functions that end the wait for the report of a move. */
const waits = new WeakMap<MovingPrinter, Set<() => void>>();

/**
 * To be called for each move: if it is stopped it may never be reported, and a wait that went on would take the report of
 * the next move.
 */
export function endWithStop(ext: MovingPrinter, reported: Promise<unknown>, giveUp: () => void): void {
  const known = waits.get(ext) ?? new Set();
  waits.set(ext, known.add(giveUp));
  const forget = () => known.delete(giveUp);
  reported.then(forget, forget);
}

async function endWaits(ext: UvPrinter, stopped: readonly (() => void)[], dueMs: number): Promise<void> {
  // Some stops are answered before the printer rests.
  if (!stopped.length || !(await waitForMode(ext, (mode) => !moving.includes(mode), REST_MS))) return;
  startLimit(dueMs, () => {
    for (const giveUp of stopped) giveUp();
  });
}

/**
 * The printer has answered a stop. But the link was lost before it came to rest, or closed because the user has left the
 * printer.
 */
export class RestUnseenError extends UnansweredError {}

/** The failure for a printer that has answered a stop, but was not seen to stop. */
export const notLeftOff = (ext: UvPrinter, what: string): UnansweredError =>
  ext.isDeviceDisconnected() ? new RestUnseenError(what) : new UnansweredError(what);

/** A head that is just being set in motion may refuse its stop, and would then go on to the end of its way. */
async function haltTwice(ext: UvPrinter, halt: () => Promise<Road>): Promise<Road> {
  const { count } = ext.turns;
  try {
    return await halt();
  } catch (error) {
    if (!mayBeRefusal(error)) throw error;
    await pause(AGAIN_MS);
    if (!isMoving(ext) || ext.turns.count !== count) throw error;
    return halt();
  }
}

/** Sends the stop also through the cloud while the LAN is silent. Until the loss of the LAN shows, the head would go on. */
export async function haltHead(ext: UvPrinter, request: Halt, order: DeviceRequest = {}): Promise<Road> {
  const again = homing.includes(request) ? request : 'stopMotion';
  headWorkOf(ext).noteStop(() => haltHead(ext, again, order));
  const stopped = [...(waits.get(ext) ?? [])];
  // An idle printer may begin a move only after the stop, and its report would end the next move.
  const { currentDeviceMode = UvDeviceState.IDLE } = ext.deviceInfo;
  const dueMs = currentDeviceMode === UvDeviceState.IDLE ? ON_ITS_WAY_MS : LEFT_OFF_MS;
  const tell = () => askByEveryRoad(ext, request, order);
  const isModeTold = () => waitForMode(ext, (mode) => mode !== '', REST_MS);
  const road = await withTimeout(
    haltTwice(ext, () => tellUntilNextOrder(ext, tell, () => !ext.isHeadAtJob, isModeTold)),
    ANSWER_MS,
    new UnansweredError(`${request}: no answer`),
  );
  // While a height was measured, idle reports did not count.
  ext.modeWatch.isRanging = false;
  // After an answer through the cloud the LAN is silent, and can't bring the printer's own report.
  if (road === 'own') await assertEnded(ext, request);
  void endWaits(ext, stopped, dueMs);
  return road;
}

/** The printer may have answered and go on all the same. */
async function assertEnded(ext: UvPrinter, request: Halt): Promise<void> {
  const isOver = (mode: string) => !ended[request]?.includes(mode);
  if (!(await leavesOff(ext, isOver))) throw notLeftOff(ext, `${request}: it goes on`);
}

/** Answers whether the printer reaches such a mode in time. It is asked for that, as its own report may get lost. */
export async function leavesOff(ext: UvPrinter, isOver: (mode: string) => boolean): Promise<boolean> {
  if (isOver(ext.deviceInfo.currentDeviceMode ?? '')) return true;
  const ask = () =>
    void ext.apis?.syncDeviceState().catch((error) => ext.logWarn('syncDeviceState', failureText(error)));
  ask();
  const asking = setInterval(ask, LOOK_MS);
  // When the link is lost the mode becomes empty, which says nothing about the head.
  return waitForMode(ext, (mode) => mode !== '' && isOver(mode), REST_MS).finally(() =>
    clearInterval(asking),
  );
}
