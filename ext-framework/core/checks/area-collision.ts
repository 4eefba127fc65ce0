import type { BoundingRect } from '@/gcode/job/types';
import type { WorkArea } from '../../contract/definition';
import type { ProcessMode } from '../../contract/processing';
import type { DeviceExtBase } from '../base/device-ext-base';

/** In millimetres. */
const TOLERANCE = 0.0099;

export type AreaSide = 'left' | 'top' | 'right' | 'bottom';

/** Whether the rectangle lies in the work area. Ignored sides of the area don't count. */
export function rectInsideArea(
  { left, top, width, height }: Pick<BoundingRect, 'left' | 'top' | 'width' | 'height'>,
  area: WorkArea,
  ignored: readonly AreaSide[] = [],
): boolean {
  const overhang: Record<AreaSide, number> = {
    left: (area.startX ?? 0) - left,
    top: (area.startY ?? 0) - top,
    right: left + width - (area.endX || area.width),
    bottom: top + height - (area.endY || area.height),
  };
  return Object.entries(overhang).every(
    ([side, length]) => length < TOLERANCE || ignored.includes(side as AreaSide),
  );
}

/** Whether the job reaches beyond the work area, on a side that counts in its mode. */
export function checkAreaCollision({
  ext: { dataParser, processingMode, config },
  current,
}: {
  ext: Pick<DeviceExtBase, 'dataParser' | 'processingMode' | 'config'>;
  current: WorkArea;
}): boolean {
  const { boundingRect, processMode } = dataParser!;
  const mode = (processMode as ProcessMode | undefined) ?? processingMode;
  return !rectInsideArea(boundingRect, current, mode && config.ignoreDirectionInCollision?.[mode]);
}
