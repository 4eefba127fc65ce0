import { stdin_default$17 as kitInstaller } from '@ovd/ui';
import { createApp } from 'vue';
import Gavro from './Gavro.vue';
import './gavro.css';

createApp(Gavro).use(kitInstaller).mount('#app');
