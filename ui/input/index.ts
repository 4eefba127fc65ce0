import type { Component } from 'vue';
import Input from './input/Input.vue';
import InputNumber from './input-number/InputNumber.vue';
import NumberKeyboard from './number-keyboard/NumberKeyboard.vue';
import Picker from './picker/Picker.vue';
import PickerToolbar from './picker/PickerToolbar.vue';
import Slider from './slider/Slider.vue';

export const components: Component[] = [Input, InputNumber, NumberKeyboard, Picker, PickerToolbar, Slider];
