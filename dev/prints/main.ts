import { stdin_default$17 as kitInstaller } from '@ovd/ui';
import { createApp } from 'vue';
import Prints from './Prints.vue';
import './prints.css';

createApp(Prints).use(kitInstaller).mount('#app');
