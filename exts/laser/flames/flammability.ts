import type { ElementGroup } from '@/gcode/job/types';

/** Whether an element gets so much light for so long that its material may catch fire. */
export function isFlammable(elements: readonly Pick<ElementGroup, 'processingParams'>[]): boolean {
  return elements.some(({ processingParams: params }) => {
    const { processingType, powerMinMaxRange, dotDuration, power, speed } = params;
    if (processingType === 'BITMAP_ENGRAVING') {
      const [low = 0, high = 0] = (powerMinMaxRange as number[] | undefined) ?? [];
      return Math.min(low, high) >= 70 && Number(dotDuration) >= 1000;
    }
    return Number(power ?? 0) >= 90 && Number(speed ?? 0) <= 10;
  });
}
