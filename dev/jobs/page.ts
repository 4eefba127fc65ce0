import '@/main/services/start';
import { stdin_default$17 as kitInstaller } from '@ovd/ui';
import { createApp } from 'vue';
import Jobs from './Jobs.vue';
import './jobs.css';

createApp(Jobs).use(kitInstaller).mount('#app');
