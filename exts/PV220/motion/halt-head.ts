import { failureText } from '@/common/failure-text';
import { startLimit, withTimeout } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { UnansweredError } from '@/ext-framework/core/errors/order-failures';
import { LateWork, ON_ITS_WAY_MS } from '@/ext-framework/core/runs/late-work';
import { tellUntilNextOrder } from '@/ext-framework/core/runs/tell-until-answered';
import { askByEveryRoad, type Road } from '@/ext-framework/processing/delivery/roads';
import { waitForMode } from '../checks/settle';
import { UvDeviceState } from '../model/device-states';
import type { UvPrinter } from '../uv-printer';

export type Halt = 'stopMotion' | 'stopScan' | 'cancelMeasure' | 'cancelCalibration' | 'whiteInkCycle';

/** Who has pressed "stop" stands beside the printer and has to know soon that it hasn't heard. */
const ANSWER_MS = 8000;
/** It may end a pass or a scan first, and be slow to tell. */
const REST_MS = 8000;
const LOOK_MS = 2000;
const moving: readonly string[] = [UvDeviceState.MOTION, UvDeviceState.SCAN];
/** What the printer is no longer at behind its answer. The other stops end what may take its time. */
const ended: Readonly<Partial<Record<Halt, readonly string[]>>> = {
  stopMotion: moving,
  whiteInkCycle: [UvDeviceState.CLEAN],
};

/** Behind these the printer may bring its heads home, which a stop of the head would end. */
const homing: readonly Halt[] = ['cancelCalibration', 'whiteInkCycle'];

type MovingPrinter = Pick<UvPrinter, 'deviceInfo' | 'turns'>;
const headWorks = new WeakMap<MovingPrinter, LateWork>();

/** What the printer was told to do with its head, and may begin behind its stop. */
export function headWorkOf(ext: MovingPrinter): LateWork {
  const isMoving = () => moving.includes(ext.deviceInfo.currentDeviceMode ?? '');
  const work = headWorks.get(ext) ?? new LateWork(isMoving, { countOrders: () => ext.turns.count });
  headWorks.set(ext, work);
  return work;
}

/** So soon behind a cancel the printer reports the end of what it was at, in ms. */
export const LEFT_OFF_MS = 1000;
/** They end what waits for the report of a move. */
const waits = new WeakMap<MovingPrinter, Set<() => void>>();

/** A stopped move may never be reported, and who still waits for that would take the report of the next one. */
export function endWithStop(ext: MovingPrinter, reported: Promise<unknown>, giveUp: () => void): void {
  const known = waits.get(ext) ?? new Set();
  waits.set(ext, known.add(giveUp));
  const forget = () => known.delete(giveUp);
  reported.then(forget, forget);
}

async function endWaits(ext: UvPrinter, stopped: readonly (() => void)[], dueMs: number): Promise<void> {
  // Some stops are answered ahead of the rest.
  if (!stopped.length || !(await waitForMode(ext, (mode) => !moving.includes(mode), REST_MS))) return;
  startLimit(dueMs, () => {
    for (const giveUp of stopped) giveUp();
  });
}

/** The printer has answered a stop, and its link was lost ahead of its rest, or closed behind a user who has left it. */
export class RestUnseenError extends UnansweredError {}

/** Of a printer that has answered a stop and has not been seen to leave off. */
export const notLeftOff = (ext: UvPrinter, what: string): UnansweredError =>
  ext.isDeviceDisconnected() ? new RestUnseenError(what) : new UnansweredError(what);

/** Also through the cloud while the LAN keeps silent: until that shows, the head would go on. */
export async function haltHead(ext: UvPrinter, request: Halt, order: DeviceRequest = {}): Promise<Road> {
  const again = homing.includes(request) ? request : 'stopMotion';
  headWorkOf(ext).noteStop(() => haltHead(ext, again, order));
  const stopped = [...(waits.get(ext) ?? [])];
  // At rest it may only begin behind the stop, and its report would end the next move.
  const { currentDeviceMode = UvDeviceState.IDLE } = ext.deviceInfo;
  const dueMs = currentDeviceMode === UvDeviceState.IDLE ? ON_ITS_WAY_MS : LEFT_OFF_MS;
  const tell = () => askByEveryRoad(ext, request, order);
  const isModeTold = () => waitForMode(ext, (mode) => mode !== '', REST_MS);
  const road = await withTimeout(
    tellUntilNextOrder(ext, tell, () => !ext.isHeadAtJob, isModeTold),
    ANSWER_MS,
    new UnansweredError(`${request}: no answer`),
  );
  // While it measured, a rest did not count.
  ext.modeWatch.isRanging = false;
  // Its own report comes by the silent one.
  if (road === 'own') await assertEnded(ext, request);
  void endWaits(ext, stopped, dueMs);
  return road;
}

/** It may have answered and go on all the same. */
async function assertEnded(ext: UvPrinter, request: Halt): Promise<void> {
  const isOver = (mode: string) => !ended[request]?.includes(mode);
  if (!(await leavesOff(ext, isOver))) throw notLeftOff(ext, `${request}: it goes on`);
}

/** Answers whether the printer does so in time. The report that it makes by itself may be lost. */
export async function leavesOff(ext: UvPrinter, isOver: (mode: string) => boolean): Promise<boolean> {
  if (isOver(ext.deviceInfo.currentDeviceMode ?? '')) return true;
  const ask = () =>
    void ext.apis?.syncDeviceState().catch((error) => ext.logWarn('syncDeviceState', failureText(error)));
  ask();
  const asking = setInterval(ask, LOOK_MS);
  // A link that is lost meanwhile leaves none, which says nothing of the head.
  return waitForMode(ext, (mode) => mode !== '' && isOver(mode), REST_MS).finally(() =>
    clearInterval(asking),
  );
}
