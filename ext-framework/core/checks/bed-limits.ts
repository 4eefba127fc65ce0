import type { JobDataParser } from '@/gcode/job/data-parser';
import type { DeviceExtBase } from '../base/device-ext-base';
import { type AreaSide, rectInsideArea } from './area-collision';
import type { CheckFailure } from './guarded-action';

/** By the axis of the design: x, y. */
const SIDES: readonly AreaSide[][] = [
  ['left', 'right'],
  ['top', 'bottom'],
];

/**
 * Throws for a job or a frame that would move the head beyond the bed, where it hits its stop. An axis that turns an
 * attachment has no limit.
 */
export function assertWithinBed(
  ext: Pick<DeviceExtBase, 'config' | 'formatMsg'>,
  { boundingRect, source }: Pick<JobDataParser, 'boundingRect' | 'source'>,
  /** A small excess that is allowed, in mm. */
  slack = 0,
): void {
  const { left, top, right, bottom } = boundingRect;
  const isEmpty = right < left;
  const isDamaged = ![left, top, right, bottom].every(Number.isFinite);
  const { transform = [] } = source.params;
  const open = transform.flatMap(({ targetKey }, axis) => (targetKey === 'U' ? SIDES[axis]! : []));
  const [width, height] = [boundingRect.width - 2 * slack, boundingRect.height - 2 * slack];
  const inner = { left: left + slack, top: top + slack, width, height };
  if (isEmpty || (!isDamaged && rectInsideArea(inner, ext.config.processingArea.base, open))) return;
  refuseBeyondBed(ext);
}

export function refuseBeyondBed({ formatMsg }: Pick<DeviceExtBase, 'formatMsg'>): never {
  const message = formatMsg('device.process.element_out_zoom');
  throw { code: -1, key: 'boundary', message } satisfies CheckFailure;
}
