/*
 * Times mounting and unmounting a calendar ten times in a row, with one year to choose from and
 * with ten, so that a cost that grows with the range raises the ratio.
 */
import { nextTick } from 'vue';
import Calendar from '@/ui/input/calendar/Calendar.vue';
import { mountForTest } from '@/ui/mount-for-test';
import type { Bench } from './measure';

const OPENINGS = 10;

const openCalendars = (years: number) => async () => {
  for (let opening = 0; opening < OPENINGS; opening++) {
    // Ten years reach from 2026 - 5 = 2021 to 2026 + floor(9 / 2) = 2030; one year starts and ends
    // in 2026.
    const page = mountForTest(Calendar, {
      initialDate: new Date(2026, 5, 1),
      minDate: new Date(2026 - Math.floor(years / 2), 0, 1),
      maxDate: new Date(2026 + Math.floor((years - 1) / 2), 11, 31),
    });
    await nextTick();
    page.unmount();
  }
};

export const bench: Bench = {
  title: 'opening a calendar over ten years against one over a year',
  limit: 1.4,
  prepare: () => ({ baseline: openCalendars(1), subject: openCalendars(10) }),
};
