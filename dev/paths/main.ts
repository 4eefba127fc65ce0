/*
 * Mounts the Paths page only after the path geometry kit has loaded, by top-level await.
 */
import { stdin_default$17 as kitInstaller } from '@ovd/ui';
import { createApp } from 'vue';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import Paths from './Paths.vue';
import './paths.css';

await loadPathGeometryKit();
createApp(Paths).use(kitInstaller).mount('#app');
