import type { Component } from 'vue';
import Toolbar from './toolbar/Toolbar.vue';
import ToolbarItem from './toolbar/ToolbarItem.vue';
import TopBar from './top-bar/TopBar.vue';

export const components: Component[] = [Toolbar, ToolbarItem, TopBar];
