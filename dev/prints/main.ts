/*
 * Puts the colourful icons in place, then mounts the Prints page on #app.
 */
import { stdin_default$17 as kitInstaller } from '@ovd/ui';
import { createApp } from 'vue';
import { injectColorfulIcons } from '@/main/shell/colorful-icons';
import Prints from './Prints.vue';
import './prints.css';

injectColorfulIcons();
createApp(Prints).use(kitInstaller).mount('#app');
