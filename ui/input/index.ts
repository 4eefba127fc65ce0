/*
 * Lists the input components under their tag names, each wrapped by loadLater with a function that
 * imports its file. The dynamic imports allow a bundler to split each component into a chunk of
 * its own.
 */
import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';

/**
 * Exported by name as well, and the list below reuses this same object, so both ways of reaching
 * the keyboard share one wrapper.
 */
export const NumberKeyboard = loadLater(
  'ovd-number-keyboard',
  () => import('./number-keyboard/NumberKeyboard.vue'),
);

/**
 * A component's tag name is given here as a text, so renaming one means changing it here too.
 */
export const components: Component[] = [
  loadLater('ovd-input', () => import('./input/Input.vue')),
  loadLater('ovd-input-number', () => import('./input-number/InputNumber.vue')),
  NumberKeyboard,
  loadLater('ovd-picker', () => import('./picker/Picker.vue')),
  loadLater('ovd-picker-toolbar', () => import('./picker/PickerToolbar.vue')),
  loadLater('ovd-slider', () => import('./slider/Slider.vue')),
  loadLater('ovd-calendar', () => import('./calendar/Calendar.vue')),
  loadLater('ovd-calendar-header', () => import('./calendar/CalendarHeader.vue')),
  loadLater('ovd-calendar-month', () => import('./calendar/CalendarMonth.vue')),
  loadLater('ovd-calendar-day', () => import('./calendar/CalendarDay.vue')),
  loadLater('ovd-calendar-month-year-picker', () => import('./calendar/CalendarMonthYearPicker.vue')),
  loadLater('ovd-calendar-footer', () => import('./calendar/CalendarFooter.vue')),
  loadLater('ovd-calendar-container', () => import('./calendar/CalendarContainer.vue')),
  loadLater('ovd-uploader', () => import('./uploader/Uploader.vue')),
];
