/*
 * Starts the editor page: fonts and icons are set up first, and nothing is mounted until
 * canvasReady has resolved.
 */
import { stdin_default$17 as kitInstaller } from '@ovd/ui';
import { createApp } from 'vue';
import { canvasReady } from '@/canvas';
import { injectColorfulIcons } from '@/main/shell/colorful-icons';
import { installFonts } from './fonts';
import Screens from './Screens.vue';
import './editor.css';

installFonts();
injectColorfulIcons();
await canvasReady;
createApp(Screens).use(kitInstaller).mount('#app');
