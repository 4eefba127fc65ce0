import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';
import Input from './input/Input.vue';
import InputNumber from './input-number/InputNumber.vue';
import NumberKeyboard from './number-keyboard/NumberKeyboard.vue';
import Picker from './picker/Picker.vue';
import PickerToolbar from './picker/PickerToolbar.vue';
import Slider from './slider/Slider.vue';

export const components: Component[] = [
  Input,
  InputNumber,
  NumberKeyboard,
  Picker,
  PickerToolbar,
  Slider,
  loadLater('ovd-calendar', () => import('./calendar/Calendar.vue')),
  loadLater('ovd-calendar-header', () => import('./calendar/CalendarHeader.vue')),
  loadLater('ovd-calendar-month', () => import('./calendar/CalendarMonth.vue')),
  loadLater('ovd-calendar-day', () => import('./calendar/CalendarDay.vue')),
  loadLater('ovd-calendar-month-year-picker', () => import('./calendar/CalendarMonthYearPicker.vue')),
  loadLater('ovd-calendar-footer', () => import('./calendar/CalendarFooter.vue')),
  loadLater('ovd-calendar-container', () => import('./calendar/CalendarContainer.vue')),
  loadLater('ovd-uploader', () => import('./uploader/Uploader.vue')),
];
