/*
 * Pairs the name of each feedback component with a function that imports it, so listing the
 * components here does not load their modules.
 */
import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';

/**
 * The import paths are literals, which lets a bundler find them and split the components into
 * chunks.
 */
export const components: Component[] = [
  loadLater('ovd-empty', () => import('./empty/Empty.vue')),
  loadLater('ovd-gear', () => import('./gear/Gear.vue')),
  loadLater('ovd-notice-bar', () => import('./notice-bar/NoticeBar.vue')),
  loadLater('ovd-progress', () => import('./progress/Progress.vue')),
  loadLater('ovd-text-ellipsis', () => import('./text-ellipsis/TextEllipsis.vue')),
  loadLater('ovd-steps', () => import('./steps/Steps.vue')),
  loadLater('ovd-step', () => import('./steps/Step.vue')),
  loadLater('ovd-skeleton', () => import('./skeleton/Skeleton.vue')),
  loadLater('ovd-skeleton-item', () => import('./skeleton/SkeletonItem.vue')),
];
