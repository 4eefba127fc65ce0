/*
 * Lists the media components: `Image` is imported directly, the other three go through `loadLater`
 * with dynamic imports.
 */
import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';
import Image from './image/Image.vue';

export const components: Component[] = [
  loadLater('ovd-avatar', () => import('./avatar/Avatar.vue')),
  Image,
  loadLater('ovd-qr-code', () => import('./qr-code/QrCode.vue')),
  loadLater('ovd-preview', () => import('./preview/Preview.vue')),
];
