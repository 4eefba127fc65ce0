/*
 * Boots the main module with this page in its place, imported only when the loader is called.
 */
import { bootEntry } from '@/main/bridge/boot';
import { fileHelper } from '@/main/services/file-helper';

bootEntry({
  loadMainModule: () => import('./page'),
  getAPPHomePath: () => fileHelper.getAPPHomePath(),
});
