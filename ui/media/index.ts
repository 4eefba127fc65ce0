import type { Component } from 'vue';
import Avatar from './avatar/Avatar.vue';
import Image from './image/Image.vue';

export const components: Component[] = [Avatar, Image];
