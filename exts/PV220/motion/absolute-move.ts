/*
 * Turns a target into an ordered list of moves of one axis each, sends them one by one and waits
 * for the printer's report after each. The order depends on the present height, which is asked
 * from the printer before the first move. A reported fault, or a move whose end can't be
 * confirmed, ends the whole sequence with a MotionError, so later axes stay where they are. The
 * command for the head cover waits for the same report topic, but can't be aborted by a signal.
 */
import { pause } from '@/common/timing';
import { motionSpeedLimits, motionWaits, Z_ZERO } from '../model/limits';
import { HOME_SKIP_TOLERANCE, MEASURE_X_DEFAULT } from '../model/open-constants';
import type { UvPrinter } from '../uv-printer';
import { isCancellation, throwIfAborted } from './cancellation';
import { type Axis, formatErrorDetail, MotionError } from './motion-error';
import { reportedFault, untilReported } from './reported';

/** In mm. `f` is the speed. */
export type MoveTarget = Partial<Record<Axis, number>> & { f?: number };

const TAG = '[pv220][nozzle]';

/** Time for the mechanics to come to rest. */
export const settle = (): Promise<void> => pause(motionWaits.STANDARD);

type Step = [axis: Axis, to: number];

/**
 * At height 0 the plate is clear of the heads. So it is lowered before anything moves sideways, and lifted only at the new
 * place.
 */
async function stepsTo(ext: UvPrinter, { x, y, z }: MoveTarget): Promise<Step[]> {
  // Zero is a real target, so only undefined is dropped. What remains runs x before y.
  const aside = Object.entries({ x, y }).filter(([, to]) => to !== undefined) as Step[];
  if (z === undefined) return aside;
  if (!aside.length) return [['z', z]];
  if (z === Z_ZERO) return [['z', z], ...aside];
  const height = await readPlace(ext, 'z');
  // With an unknown height the plate is treated as too high for any sideways move and goes down to
  // Z_ZERO first.
  if (height === undefined) return [['z', Z_ZERO], ...aside, ['z', z]];
  // Sideways moves run at the lower of the two heights: from 50 to 20 z goes first, from 20 to 50
  // it goes last.
  return z <= height ? [['z', z], ...aside] : [...aside, ['z', z]];
}

/** Undefined when the printer doesn't tell. */
async function readPlace(ext: Pick<UvPrinter, 'apis'>, axis: Axis): Promise<number | undefined> {
  const asking = ext.apis!.getAxisPosition<Partial<Record<Axis, unknown>> | undefined>();
  // Number(null) would be 0, which is a real place, so a null or missing value becomes NaN and
  // then undefined. A failed request ends the same way.
  const at = Number((await asking.catch(() => undefined))?.[axis] ?? Number.NaN);
  return Number.isFinite(at) ? at : undefined;
}

/**
 * An unknown place counts as not there, so a lost answer never passes for an arrival.
 */
export async function isThere(ext: Pick<UvPrinter, 'apis'>, axis: Axis, to: number): Promise<boolean> {
  const at = await readPlace(ext, axis);
  return at !== undefined && Math.abs(at - to) < HOME_SKIP_TOLERANCE;
}

/** Moves one axis after another, and ends when the printer has reported the end of the last move. */
export async function absoluteMoveAndWait(
  ext: UvPrinter,
  target: MoveTarget,
  signal?: AbortSignal,
  ms: number = motionWaits.DEFAULT_WAIT_TIMEOUT,
): Promise<void> {
  // One speed serves all axes of the target, z included.
  const { f: speed = motionSpeedLimits.LIMIT_SPEED_1200 } = target;
  const steps = await stepsTo(ext, target);
  if (!steps.length) {
    const text = 'No axis parameters provided, unable to execute absolute position movement.';
    throw new MotionError('NO_AXIS_PROVIDED', null, text);
  }
  for (const [axis, to] of steps) {
    // Checked ahead of each axis, because the pause after a move doesn't watch the signal: an
    // abort during it must keep the next move from being sent.
    throwIfAborted(signal, 'motion');
    await moveAxis(ext, { axis, to, speed, ms, signal });
    await settle();
  }
}

interface Way {
  axis: Axis;
  to: number;
  speed: number;
  ms: number;
  signal?: AbortSignal;
}

async function moveAxis(ext: UvPrinter, { axis, to, speed, ms, signal }: Way): Promise<void> {
  try {
    const push = await untilReported(ext, { topic: 'MOVEMENT_CONTROL_RESULT', ms, signal }, () =>
      ext.apis!.motionAbsoluteMove({ data: { coor: { [axis]: to }, speed } }),
    );
    ext.logInfo(`${TAG} motionAbsoluteMove result`, axis, push);
    const fault = reportedFault(push);
    if (fault) {
      ext.logError(`${TAG} motionAbsoluteMove result failed`, axis, push);
      throw new MotionError('MOVE_RESULT_FAILED', axis, `Absolute move (${axis}) result failed: ${fault}`);
    }
  } catch (error) {
    // The fault thrown above also lands here and has to keep its code, or it would be wrapped as
    // MOVE_NO_RESULT.
    if (isCancellation(error) || error instanceof MotionError) throw error;
    ext.logError(`${TAG} motionAbsoluteMove wait/http failed`, axis, error);
    // A timeout is recognised by its text alone, so this depends on the wording of the error. An
    // axis ordered to 100 and found at 100.05 then counts as arrived; at 101 the move fails.
    const detail = formatErrorDetail(error);
    // Only the report of the move may have got lost.
    if (detail.includes('waitForSocketEvent timeout') && (await isThere(ext, axis, to))) return;
    const text = `Absolute move (${axis}) failed: ${detail}`;
    throw new MotionError('MOVE_NO_RESULT', axis, text);
  }
}

/** Brings the sensor above the middle of the plate. */
export async function moveToMeasureXPos(ext: UvPrinter, speed: number, signal?: AbortSignal): Promise<void> {
  await absoluteMoveAndWait(ext, { x: measureXPosOf(ext), f: speed }, signal);
}

export function measureXPosOf({ deviceInfo }: Pick<UvPrinter, 'deviceInfo'>): number {
  const { measureXPos } = deviceInfo;
  // A reported 0 is kept as a place; text, NaN and infinity give way to the default.
  return typeof measureXPos === 'number' && Number.isFinite(measureXPos) ? measureXPos : MEASURE_X_DEFAULT;
}

/** "seal" caps the heads on the ink stack. */
export async function setInkStackHeadCover(
  ext: UvPrinter,
  action = 'seal',
  ms: number = motionWaits.DEFAULT_WAIT_TIMEOUT,
): Promise<void> {
  try {
    const push = await untilReported(ext, { topic: 'MOVEMENT_CONTROL_RESULT', ms }, () =>
      ext.apis!.inkStackHeadCover({ data: { action } }),
    );
    ext.logInfo('[pv220][motion] inkStackHeadCover result', action, push);
    const fault = reportedFault(push);
    if (fault) {
      throw new MotionError(
        'MOVE_RESULT_FAILED',
        null,
        `inkStackHeadCover(${action}) result failed: ${fault}`,
      );
    }
  } catch (error) {
    // A fault that the printer reported stays MOVE_RESULT_FAILED, and everything else, a timeout
    // included, becomes MOVE_NO_RESULT. No position is asked here that could make up for a lost
    // report.
    if (error instanceof MotionError) throw error;
    const text = `inkStackHeadCover(${action}) failed: ${formatErrorDetail(error)}`;
    throw new MotionError('MOVE_NO_RESULT', null, text);
  }
}
