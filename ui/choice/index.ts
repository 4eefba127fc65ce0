/*
 * Lists the choice components. The cell is loaded together with the list, the others through
 * `loadLater` under their tag names. Checkbox, radio and radio button are named exports of one
 * module, so their loaders pick the right one, while the remaining loaders hand over the imported
 * module as it is.
 */
import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';
import Cell from './cell/Cell.vue';

export const components: Component[] = [
  loadLater('ovd-cascader', () => import('./cascader/Cascader.vue')),
  Cell,
  loadLater('ovd-checkbox', async () => (await import('./choices')).Checkbox),
  loadLater('ovd-checkbox-group', () => import('./checkbox-group/CheckboxGroup.vue')),
  loadLater('ovd-collapse', () => import('./collapse/Collapse.vue')),
  loadLater('ovd-collapse-item', () => import('./collapse/CollapseItem.vue')),
  loadLater('ovd-radio', async () => (await import('./choices')).Radio),
  loadLater('ovd-radio-button', async () => (await import('./choices')).RadioButton),
  loadLater('ovd-radio-group', () => import('./radio-group/RadioGroup.vue')),
  loadLater('ovd-select', () => import('./select/Select.vue')),
  loadLater('ovd-switch', () => import('./switch/Switch.vue')),
];
