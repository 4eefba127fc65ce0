import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';
import Toolbar from './toolbar/Toolbar.vue';
import ToolbarItem from './toolbar/ToolbarItem.vue';
import TopBar from './top-bar/TopBar.vue';

export const components: Component[] = [
  Toolbar,
  ToolbarItem,
  TopBar,
  loadLater('ovd-tabs', () => import('./tabs/Tabs.vue')),
  loadLater('ovd-tab', () => import('./tabs/Tab.vue')),
  loadLater('ovd-tab-indicator', () => import('./tab-indicator/TabIndicator.vue')),
  loadLater('ovd-sidebar', () => import('./sidebar/Sidebar.vue')),
];
