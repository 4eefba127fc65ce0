import type { Component } from 'vue';
import Popover from './popover/Popover.vue';
import Tooltip from './tooltip/Tooltip.vue';

export const components: Component[] = [Popover, Tooltip];
