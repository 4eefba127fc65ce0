import { commandNumber } from '../../command-number';
import type { DeviceInfo } from '../../strategies/transforms';
import type { LrTransformOptions } from './config';

/** The highest position of the head, in mm from the zero of the axis. */
export const AXIS_END = 158;

/** The feed of moves with the laser off, in mm/min. */
export function laserOffJumpFeed({ delayTimeData }: DeviceInfo): number {
  const delays = delayTimeData as { blue?: { laserOffJumpSpeed?: unknown } } | undefined;
  return (commandNumber(delays?.blue?.laserOffJumpSpeed, 'laserOffJumpSpeed') || 3000) * 60;
}

/** How much higher than the blue laser the second one has its focus, in mm; 0 for models that don't compensate for it. */
export function secondLaserShift({
  config: { templates },
  deviceInfo,
}: Pick<LrTransformOptions, 'config' | 'deviceInfo'>): number {
  if (!templates.gCodeHead.includes('zCompensation')) return 0;
  return commandNumber(deviceInfo.zPositionSecondCompensate, 'zPositionSecondCompensate');
}

/** Moves of the z axis between two elements, after which the head goes on at the given feed. */
export function zMove(moves: readonly string[], feed: number): string {
  return ['G102', ...moves, 'G103', `G0F${feed}`, ''].join('\n');
}

/** Moves the head to the element's own height before that begins. */
export const levelMove = (customZ: number, feed: number) => zMove([`G0Z${customZ}F600`], feed);
