/*
 * Runs two modules for their effects, then boots the app with a lazily imported main module.
 */
import './services/old-web-views';
import './services/refused-storage';
import { bootEntry } from './bridge/boot';
import { fileHelper } from './services/file-helper';

bootEntry({
  loadMainModule: () => import('./shell/main'),
  getAPPHomePath: () => fileHelper.getAPPHomePath(),
});
