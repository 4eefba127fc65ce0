/*
 * Starts the gallery page with the component kit and its Lazyload plugin installed before
 * mounting.
 */
import { stdin_default$17 as kitInstaller, Lazyload } from '@ovd/ui';
import { createApp } from 'vue';
import { injectColorfulIcons } from '@/main/shell/colorful-icons';
import Gallery from './Gallery.vue';
import './gallery.css';

injectColorfulIcons();
createApp(Gallery).use(kitInstaller).use(Lazyload).mount('#app');
