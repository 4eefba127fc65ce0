/*
 * Lists the bar components under their tag names. The imports are dynamic and wrapped in
 * functions, so naming a component here does not yet load its file.
 */
import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';

export const components: Component[] = [
  loadLater('ovd-toolbar', () => import('./toolbar/Toolbar.vue')),
  loadLater('ovd-toolbar-item', () => import('./toolbar/ToolbarItem.vue')),
  loadLater('ovd-top-bar', () => import('./top-bar/TopBar.vue')),
  loadLater('ovd-tabs', () => import('./tabs/Tabs.vue')),
  loadLater('ovd-tab', () => import('./tabs/Tab.vue')),
  loadLater('ovd-tab-indicator', () => import('./tab-indicator/TabIndicator.vue')),
  loadLater('ovd-sidebar', () => import('./sidebar/Sidebar.vue')),
];
