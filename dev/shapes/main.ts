/*
 * Waits for the path geometry kit, since shapes may need it, then mounts Shapes.
 */
import { stdin_default$17 as kitInstaller } from '@ovd/ui';
import { createApp } from 'vue';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import Shapes from './Shapes.vue';
import './shapes.css';

await loadPathGeometryKit();
createApp(Shapes).use(kitInstaller).mount('#app');
