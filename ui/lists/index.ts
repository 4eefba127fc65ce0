/*
 * Pairs the name of each list component with a function that imports its .vue file, for use as one
 * array.
 */
import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';

export const components: Component[] = [
  loadLater('ovd-load-refresh', () => import('./load-refresh/LoadRefresh.vue')),
  loadLater('ovd-swipe', () => import('./swipe/Swipe.vue')),
  loadLater('ovd-swipe-item', () => import('./swipe/SwipeItem.vue')),
  loadLater('ovd-virtual-list', () => import('./virtual-list/VirtualList.vue')),
];
