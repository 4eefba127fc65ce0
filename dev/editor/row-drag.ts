/*
 * Follows one pointer from the press on a grip to its release and exposes the dragged row and the
 * target gap as refs. The list itself is left alone: reordering is up to onDrop.
 */
import { ref } from 'vue';

/** Drags the rows of a list by a grip, with a finger as with a mouse. `gap` is the row above which it would land. */
export function useRowDrag(onDrop: (from: number, to: number) => void) {
  const dragged = ref<number>();
  const gap = ref<number>();

  function startDrag(event: PointerEvent, from: number): void {
    const grip = event.currentTarget as HTMLElement;
    const rows = [...grip.closest('li')!.parentElement!.children];
    // Captured, the pointer keeps sending its events to the grip even when it leaves it.
    grip.setPointerCapture(event.pointerId);
    dragged.value = from;

    const move = ({ clientY }: PointerEvent) => {
      // Finds the first row whose middle is below the pointer; past the last middle, the gap is
      // the end of the list.
      const below = rows.findIndex((row) => {
        const { top, height } = row.getBoundingClientRect();
        return clientY < top + height / 2;
      });
      gap.value = below < 0 ? rows.length : below;
    };
    const end = ({ type }: PointerEvent) => {
      grip.removeEventListener('pointermove', move);
      for (const name of ['pointerup', 'pointercancel'] as const) grip.removeEventListener(name, end);
      const to = gap.value;
      dragged.value = undefined;
      gap.value = undefined;
      // Row 2 stays in place for gap 2 as for gap 3. `to` counts the rows with the dragged one
      // still among them.
      const isMoved = to !== undefined && to !== from && to !== from + 1;
      if (type === 'pointerup' && isMoved) onDrop(from, to);
    };
    grip.addEventListener('pointermove', move);
    for (const name of ['pointerup', 'pointercancel'] as const) grip.addEventListener(name, end);
  }

  return { dragged, gap, startDrag };
}
