/*
 * Turns each change of the visible list into two sets of card states: start positions first, then
 * final places in the next animation frame, so that a transition can run between them. Heights
 * reported through `setHeight` feed both calculations.
 */
import { nextTick, type Ref, shallowRef, watch } from 'vue';
import type { NotificationRecord } from './notification-manager';
import { type CardState, calcStackTopsAndScales, getAnimStates } from './stack-layout';

/** Updates the positions of the visible cards when cards are added or removed, or change their height. */
export function useNotificationStackLayout(visible: Readonly<Ref<NotificationRecord[]>>, baseTop: number) {
  // A plain map, which Vue does not track, so `setHeight` has to call `settle` itself.
  const notificationHeights = new Map<string, number>();
  const entering = new Set<string>();
  const states = shallowRef(new Map<string, CardState>());
  const idsOf = (records: NotificationRecord[]) => records.map((record) => record.id);

  function settle() {
    states.value = getAnimStates(idsOf(visible.value), notificationHeights, baseTop);
  }

  // The immediate first run has no former list, so cards already present count as arrived.
  watch(
    visible,
    async (records, formerRecords = []) => {
      const ids = idsOf(records);
      const formerIds = idsOf(formerRecords);
      // Calculated before the wait, since heights may change during it.
      const previousTops = new Map(
        calcStackTopsAndScales(formerIds, notificationHeights, baseTop).map(({ id, top }) => [id, top]),
      );
      await nextTick();
      const arrived = ids.filter((id) => !formerIds.includes(id));
      for (const id of arrived) entering.add(id);
      states.value = getAnimStates(ids, notificationHeights, baseTop, { entering, previousTops });
      requestAnimationFrame(() => {
        // Forces a layout with the start positions. Without it there would be no transition.
        document.body.getBoundingClientRect();
        for (const id of arrived) entering.delete(id);
        // Reads the current list, which may have changed since this run began.
        settle();
      });
    },
    { immediate: true },
  );

  return {
    states,
    setHeight(id: string, height: number) {
      notificationHeights.set(id, height);
      settle();
    },
  };
}
