/*
 * Mounts the Workers page with the UI kit's installer on #app.
 */
import { stdin_default$17 as kitInstaller } from '@ovd/ui';
import { createApp } from 'vue';
import Workers from './Workers.vue';
import './workers.css';

createApp(Workers).use(kitInstaller).mount('#app');
