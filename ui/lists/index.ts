import type { Component } from 'vue';
import LoadRefresh from './load-refresh/LoadRefresh.vue';

export const components: Component[] = [LoadRefresh];
