/** Puts the shell's singletons where the native side and the extensions expect them. */
import { envConfig } from '../environment/environment';
import { localization } from '../localization/localization';
import { lifecycleHooks } from './lifecycle-listeners';
import { patchFetchToAppMainPath } from './main-path-fetch';
import { mainInterfaceManager, receiveAsyncResult } from './multi-web-view';
import { applyRootFontSize } from './root-font-size';

applyRootFontSize();

Object.assign(globalThis, {
  envConfig,
  receiveAsyncResult,
  mainInterfaceManager,
  onresize: applyRootFontSize,
  _localization: localization,
  /** Read by the extensions: this is the app's build, with the pad's custom products. */
  __APP_BUILD__: true,
  __PAD_CUSTOM_BUILD__: true,
  QO: {},
});

patchFetchToAppMainPath();
globalThis.openApi = Object.assign(globalThis.openApi ?? {}, lifecycleHooks);
