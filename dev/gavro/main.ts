/*
 * Starts the Gavro page: icons first, then the app with the component kit.
 */
import { stdin_default$17 as kitInstaller } from '@ovd/ui';
import { createApp } from 'vue';
import { injectColorfulIcons } from '@/main/shell/colorful-icons';
import Gavro from './Gavro.vue';
import './gavro.css';

injectColorfulIcons();
createApp(Gavro).use(kitInstaller).mount('#app');
