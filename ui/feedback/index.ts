import type { Component } from 'vue';
import Empty from './empty/Empty.vue';
import Gear from './gear/Gear.vue';
import NoticeBar from './notice-bar/NoticeBar.vue';
import Progress from './progress/Progress.vue';
import TextEllipsis from './text-ellipsis/TextEllipsis.vue';

export const components: Component[] = [Empty, Gear, NoticeBar, Progress, TextEllipsis];
