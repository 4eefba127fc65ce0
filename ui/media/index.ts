import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';
import Avatar from './avatar/Avatar.vue';
import Image from './image/Image.vue';

export const components: Component[] = [
  Avatar,
  Image,
  loadLater('ovd-qr-code', () => import('./qr-code/QrCode.vue')),
  loadLater('ovd-preview', () => import('./preview/Preview.vue')),
];
