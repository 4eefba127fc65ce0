/*
 * Pairs the names of the floating components with functions that import them.
 */
import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';

export const components: Component[] = [
  loadLater('ovd-popover', () => import('./popover/Popover.vue')),
  loadLater('ovd-tooltip', () => import('./tooltip/Tooltip.vue')),
];
