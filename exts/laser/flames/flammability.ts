import { isDithered } from '@/gcode/job/element-values';
import type { ElementGroup } from '@/gcode/job/types';

/** Whether an element gets so much light for so long that its material may catch fire. */
export function isFlammable(elements: readonly Pick<ElementGroup, 'processingParams'>[]): boolean {
  return elements.some(({ processingParams: params }) => {
    const { processingType, bitmapEngraveMode, powerMinMaxRange, dotDuration, power, speed } = params;
    const isPhoto = processingType === 'BITMAP_ENGRAVING';
    const greys = isPhoto && !isDithered(params) ? (powerMinMaxRange ?? [0, power]) : [power, power];
    const powers = (greys as unknown[]).map(Number);
    // A photo may also be engraved in lines.
    return isPhoto && bitmapEngraveMode !== 'normal'
      ? Math.min(...powers) >= 70 && Number(dotDuration) >= 1000
      : Math.max(...powers) >= 90 && Number(speed ?? 0) <= 10;
  });
}
