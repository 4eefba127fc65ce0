import type { ElementGroup, ProcessParams } from '@/gcode/job/types';
import type { WorkArea } from '../../contract/definition';
import { laserProcessingTypes, type ProcessingType } from '../../contract/processing';

const FLAMMABLE_POWER = 90;
const FLAMMABLE_SPEED = 10;
const SCANNED_TYPES: readonly string[] = ['FILL_VECTOR_ENGRAVING', 'BITMAP_ENGRAVING'];

/** Whether an element is burnt with so much power at such a low speed that the material may catch fire. */
export function isFlammable(elements: readonly Pick<ElementGroup, 'processingParams'>[]): boolean {
  return elements.some(
    ({ processingParams: { power, speed } }) =>
      Number(power ?? 0) >= FLAMMABLE_POWER && Number(speed ?? 0) <= FLAMMABLE_SPEED,
  );
}

/** An empty job is not prepared yet. It may contain anything, so it counts as laser work. */
export function hasLaserWork(elements: readonly ElementGroup[]): boolean {
  return (
    elements.length === 0 ||
    elements.some(({ processingParams: { processingType } }) =>
      laserProcessingTypes.includes(processingType as ProcessingType),
    )
  );
}

/** Whether the head would leave the work area where it accelerates for an engraving. */
export function isOverTravelling(
  elements: readonly ElementGroup[],
  { processDirection, accel }: Pick<ProcessParams, 'processDirection' | 'accel'>,
  area: WorkArea,
): boolean {
  const isVertical = processDirection?.direct === 'topToBottom';
  return elements.some(({ processingParams: params, elementConfig }) => {
    if (params.processIgnore || !SCANNED_TYPES.includes(params.processingType)) return false;
    const runUp = Number(params.speed) ** 2 / (2 * Number(accel));
    return elementConfig.some(({ x, y, width, height }) =>
      isVertical
        ? Math.min(y, area.height - y - height) < runUp
        : Math.min(x, area.width - x - width) < runUp,
    );
  });
}
