/*
 * Puts the colourful icons in place, then mounts the Jobs page with the UI kit's installer.
 */
import '@/main/services/start';
import { stdin_default$17 as kitInstaller } from '@ovd/ui';
import { createApp } from 'vue';
import { injectColorfulIcons } from '@/main/shell/colorful-icons';
import Jobs from './Jobs.vue';
import './jobs.css';

injectColorfulIcons();
createApp(Jobs).use(kitInstaller).mount('#app');
