/*
 * Connects the list of months with the virtual rows that render part of it, and keeps track of the
 * month being shown. Scrolling changes the range of visible rows, which sets scrolledMonth, and
 * its watcher reports the new month. In the other direction, scrollToMonth turns a date into an
 * offset for the virtualizer. Scrolling by the user counts only after the first scroll to the
 * initial month, which happens on mounting.
 */
import { computed, nextTick, onActivated, onMounted, type Ref, ref, watch } from 'vue';
import { type DateLimits, isSameMonth, startOfMonth } from './calendar-dates';
import { monthList } from './month-list';
import { useVirtualRows } from './virtual-rows';

const OVERSCAN = 3;

/** The scrolling list of months. Only those near the visible part are rendered. */
export function virtualMonthScroller(
  body: Readonly<Ref<HTMLElement | undefined>>,
  options: {
    initialDate: () => Date;
    firstDayOfWeek: () => number;
    limits: () => DateLimits;
    /** Called with the month at the top, at once and whenever it changes. */
    onMonthShow: (month: Date) => void;
  },
) {
  /** Read only once: the list must not move when the initial date follows the user's choice. */
  const origin = options.initialDate();
  const months = computed(() =>
    monthList(origin, { ...options.limits(), firstDayOfWeek: options.firstDayOfWeek() }),
  );
  // A date outside the list has index -1 and falls back to the start of the first month.
  const startOf = (date: Date) => months.value.offsets[Math.max(0, months.value.indexOf(date))]!;

  const virtualizer = useVirtualRows({
    container: body,
    count: () => months.value.count,
    offsetOf: (index) => months.value.offsets[index]!,
    overscan: OVERSCAN,
    initialOffset: startOf(origin),
  });

  const scrolledMonth = ref(startOfMonth(origin));
  const isReady = ref(false);
  watch(
    () => virtualizer.range.value.startIndex,
    (index) => {
      // Until the initial scroll is done, the range does not yet reflect a choice of the user and
      // must not replace the month to be shown.
      if (isReady.value) scrolledMonth.value = months.value.monthAt(index);
    },
  );

  watch(
    scrolledMonth,
    (month, former) => isSameMonth(month, former) || options.onMonthShow(new Date(month)),
    {
      immediate: true,
    },
  );

  async function scrollToMonth(
    date: Date,
    behavior: ScrollBehavior = 'auto',
    alignment: 'start' | 'center' | 'end' = 'start',
  ): Promise<void> {
    // Waits for pending changes to be rendered, so that the list has its current height when it is
    // scrolled.
    await nextTick();
    const { count, offsets, indexOf } = months.value;
    const index = indexOf(date);
    if (index < 0) {
      console.warn(
        `[VirtualScroll] scrollToMonth: Target month ${date.toISOString()} not found in allMonthsToDisplay. Current count: ${count}.`,
      );
      return;
    }
    // Set before scrolling, so the month is reported without waiting for scroll events.
    scrolledMonth.value = startOfMonth(date);
    // The room left over beside the month. With a height of 500 and a month of 288 it is 212, so a
    // centred month starts 106 below the top. For a month taller than the container it is
    // negative.
    const spare = virtualizer.height.value - (offsets[index + 1]! - offsets[index]!);
    const before = { start: 0, center: spare / 2, end: spare }[alignment];
    virtualizer.scrollToOffset(Math.max(0, offsets[index]! - before), behavior);
  }

  // Scrolls to scrolledMonth and not to the origin, so that a reactivated calendar returns to the
  // month it last showed.
  async function showInitialMonth(): Promise<void> {
    await scrollToMonth(scrolledMonth.value);
    isReady.value = true;
  }
  onMounted(showInitialMonth);
  onActivated(showInitialMonth);

  // Scrolls only if the new month is outside the visible range, so choosing a day in a visible
  // month does not make the list jump.
  watch(options.initialDate, (date, former) => {
    if (!isReady.value || isSameMonth(date, former)) return;
    const index = months.value.indexOf(date);
    const { startIndex, endIndex } = virtualizer.range.value;
    if (index < 0) {
      console.warn(
        `[VirtualScroll] Watch for scroll: Target month for ${date.toISOString()} not found in allMonthsToDisplay. Cannot determine visibility or scroll.`,
      );
    } else if (index < startIndex || index > endIndex) {
      void scrollToMonth(date);
    }
  });

  return {
    months,
    scrolledMonth,
    scrollToMonth,
    /** The first days of the first and the last month. */
    bounds: computed(() => ({
      minDate: months.value.monthAt(0),
      maxDate: months.value.monthAt(months.value.count - 1),
    })),
    virtualMonths: virtualizer.rows,
    totalSize: virtualizer.totalSize,
  };
}
