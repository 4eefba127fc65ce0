import { computed, type Ref, ref } from 'vue';
import { rootScale } from './virtual-rows';

export const ROW_HEIGHT = 52;

/** A wheel whose rows snap to its middle. Lengths are in pixels for a root font of 16 pixels. */
export function useSnapWheel(
  wheel: Readonly<Ref<HTMLElement | undefined>>,
  /** The height of the space before the first row. */
  room: () => number,
) {
  /** Off while the page scrolls the wheel, also for the first time, as snapping would interfere. */
  const isSnapping = ref(false);
  const halfHeight = () => (wheel.value?.clientHeight ?? 0) / rootScale() / 2;

  return {
    style: computed(() => ({ scrollSnapType: isSnapping.value ? 'y mandatory' : 'none' })),
    scrollTo(index: number, behavior: ScrollBehavior = 'smooth'): void {
      const target = room() + ROW_HEIGHT * index + ROW_HEIGHT / 2 - halfHeight();
      isSnapping.value = false;
      wheel.value?.scrollTo({ top: Math.max(0, target) * rootScale(), behavior });
    },
    /** The row in the middle of the wheel. */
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
