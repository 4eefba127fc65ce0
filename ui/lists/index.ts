import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';
import LoadRefresh from './load-refresh/LoadRefresh.vue';

export const components: Component[] = [
  LoadRefresh,
  loadLater('ovd-swipe', () => import('./swipe/Swipe.vue')),
  loadLater('ovd-swipe-item', () => import('./swipe/SwipeItem.vue')),
  loadLater('ovd-virtual-list', () => import('./virtual-list/VirtualList.vue')),
];
