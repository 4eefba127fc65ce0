import { computed, type Ref, ref } from 'vue';
import { rootScale } from './virtual-rows';

export const ROW_HEIGHT = 52;

/** A wheel of rows that snap to its middle. Measures are in pixels with 16 to the rem. */
export function useSnapWheel(
  wheel: Readonly<Ref<HTMLElement | undefined>>,
  /** What lies before the first row. */
  room: () => number,
) {
  /** Snapping would fight with a scroll that the page has begun, the very first one included. */
  const isSnapping = ref(false);
  const halfHeight = () => (wheel.value?.clientHeight ?? 0) / rootScale() / 2;

  return {
    style: computed(() => ({ scrollSnapType: isSnapping.value ? 'y mandatory' : 'none' })),
    scrollTo(index: number, behavior: ScrollBehavior = 'smooth'): void {
      const target = room() + ROW_HEIGHT * index + ROW_HEIGHT / 2 - halfHeight();
      isSnapping.value = false;
      wheel.value?.scrollTo({ top: Math.max(0, target) * rootScale(), behavior });
    },
    /** The row below the wheel's centre. */
    centreIndex(): number {
      const top = (wheel.value?.scrollTop ?? 0) / rootScale();
      return Math.round((top + halfHeight() - room() - ROW_HEIGHT / 2) / ROW_HEIGHT);
    },
    isMovedByPage: () => !isSnapping.value,
    settle(): void {
      isSnapping.value = true;
    },
  };
}
