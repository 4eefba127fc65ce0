import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';
import Empty from './empty/Empty.vue';
import Gear from './gear/Gear.vue';
import NoticeBar from './notice-bar/NoticeBar.vue';
import Progress from './progress/Progress.vue';
import TextEllipsis from './text-ellipsis/TextEllipsis.vue';

export const components: Component[] = [
  Empty,
  Gear,
  NoticeBar,
  Progress,
  TextEllipsis,
  loadLater('ovd-steps', () => import('./steps/Steps.vue')),
  loadLater('ovd-step', () => import('./steps/Step.vue')),
  loadLater('ovd-skeleton', () => import('./skeleton/Skeleton.vue')),
  loadLater('ovd-skeleton-item', () => import('./skeleton/SkeletonItem.vue')),
];
