/*
 * The calendar is mounted in a real browser, because its lists of months and the wheel depend on
 * scrolling. Both tests work through clicks, keys and scroll positions, and read the result from
 * the title and the page. Much of this happens some frames later, so they wait for a state before
 * the next step.
 */
import { expect, test, vi } from 'vitest';
import { h, nextTick, reactive } from 'vue';
import { mountForTest } from '../../mount-for-test';
import Calendar from './Calendar.vue';

test('a range is chosen by two taps, and the title leads to another month', async () => {
  const heard = vi.fn();
  const props = reactive<Record<string, unknown>>({
    selectionMode: 'range',
    initialDate: new Date(2026, 4, 31),
    minDate: new Date(2020, 0, 1),
    maxDate: new Date(2030, 11, 31),
    locale: 'en-US',
    'onUpdate:modelValue': (value: unknown) => {
      // Hands the value back as `v-model` would, so the second tap meets the range begun by the
      // first.
      props.modelValue = value;
    },
    onConfirm: (value: unknown) => heard(value),
  });
  const page = mountForTest({ render: () => h(Calendar, props) });
  // Days are found by their exact time, so the date must be a local midnight.
  const day = (date: Date) => page.find(`[data-time="${date.getTime()}"]`)!;
  const title = () => page.find('.ovd-calendar-header__title')!;
  await vi.waitFor(() => expect(title().textContent).toContain('May 2026'));

  day(new Date(2026, 4, 12)).click();
  await nextTick();
  expect(heard).not.toHaveBeenCalled();
  // The second tap is on an earlier day, yet the range must be confirmed in order of time.
  day(new Date(2026, 4, 9)).click();
  expect(heard).toHaveBeenCalledExactlyOnceWith([new Date(2026, 4, 9), new Date(2026, 4, 12)]);

  title().click();
  await nextTick();
  const months = [...page.container.querySelectorAll<HTMLElement>('[data-month-index]')];
  expect(months.map((month) => month.textContent?.trim()).slice(0, 3)).toEqual([
    'January',
    'February',
    'March',
  ]);
  months[1]!.click();
  page.find('.confirm-btn')!.click();
  await vi.waitFor(() => expect(title().textContent).toContain('February 2026'));
  // The limits begin in January 2020, so 73 months come before February 2026.
  await vi.waitFor(() => expect(page.find('.ovd-calendar__body')!.scrollTop).toBeGreaterThan(1000));
  page.unmount();
});

test('the wheel of months ends with December, and is confirmed while it still turns', async () => {
  const page = mountForTest(Calendar, { initialDate: new Date(2026, 11, 24), locale: 'en-US' });
  const title = () => page.find('.ovd-calendar-header__title')!;
  const wheel = () => page.find('.ovd-calendar-month-year-picker__months-wrapper')!;
  title().click();
  // The wheel must have reached December first, or the key would start from another month.
  await vi.waitFor(() => expect(wheel().scrollTop).toBeGreaterThan(500));
  await vi.waitFor(() => expect(wheel().style.scrollSnapType).toBe('y mandatory'));
  wheel().dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true }));
  await nextTick();
  expect(page.find('.ovd-calendar-month-year-picker .--selected')!.textContent).toContain('December');

  // Listens before the position changes. The confirmation then follows the first scroll event,
  // without waiting for the wheel to settle.
  const isTurning = new Promise((resolve) => wheel().addEventListener('scroll', resolve, { once: true }));
  wheel().scrollTop = 0;
  await isTurning;
  page.find('.confirm-btn')!.click();
  await vi.waitFor(() => expect(title().textContent).toContain('January 2026'));
  page.unmount();
});
