// The first imports set up the page, and their order matters: each may need those before it.
import './analytics/bindings';
import '../services/start';
import './app/publish';
import './session/publish';
import { stdin_default$17 as kit, Lazyload, loadRest } from '@ovd/ui';
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { createRouter, createWebHashHistory } from 'vue-router';
import { askTwice } from '@/common/timing';
import { pressHeldKeysOnce } from '@/ui/foundation/held-keys';
import { clickForSecondFinger } from '@/ui/foundation/second-finger';
import { middleCenter } from '../bridge/hub';
import { createLogger } from '../bridge/logger';
import { DeviceModule } from '../device/device-module';
import { setNotificationRoutes } from '../device-src-bridge/core/notifications';
import { QoApi } from '../services/facade';
import App from './App.vue';
import { appManager } from './app/app-manager';
import { ModalService } from './app/modal-service';
import { vyxApp } from './app/vyx-app';
import { injectColorfulIcons } from './colorful-icons';
import { localization } from './localization/localization';
import { LoginModule } from './login/login-module';
import { ModuleManager } from './modules/module-manager';
import { firstPage } from './pages/first-page';
import { PageStackPlugin } from './pages/page-stack-plugin';
import { scrollBehavior } from './pages/scroll-position';
import { startTheme } from './theme/start-theme';

const logger = createLogger('[main]');

async function start(): Promise<void> {
  startTheme();
  clickForSecondFinger();
  pressHeldKeysOnce();
  injectColorfulIcons();
  // The client is passed as a function, so it is read only when it is asked for.
  setNotificationRoutes({ client: () => QoApi.kwsExtService, request: (call) => middleCenter.request(call) });

  const modules = ModuleManager.getInstance();
  modules.registerModule(DeviceModule);
  modules.registerModule(LoginModule);
  // Both run at the same time. The module manager logs a failing module and carries on, but a
  // rejection from the localization setup ends the start here.
  const [i18n] = await Promise.all([localization.setup(), modules.appInit()]);

  const app = createApp(App);
  // Must come before the modules are integrated, as the login module creates its store in that
  // step.
  app.use(createPinia());
  // The modules add their own routes.
  const router = createRouter({ history: createWebHashHistory(), routes: [], scrollBehavior });
  appManager.router = router;
  vyxApp.setModal(new ModalService());
  // Awaited so that the routes exist before the router is installed and looks up the first
  // address.
  await modules.integrateToMainApp(app, router);
  // Starts listening before the router is installed, so that the end of the first navigation isn't
  // missed.
  const shown = firstPage(router);
  // The page stack comes first: installing the router starts the first navigation, which the stack's guard must see.
  app.use(PageStackPlugin, { router }).use(router).use(kit).use(i18n).use(Lazyload);
  app.mount('#app');

  QoApi.logger.start('device');
  // Also settles if the page can't be loaded, so the loading screen goes away in that case too.
  await shown;
  document.getElementById('first-loading')?.remove();
  await modules.appShown();
  // Has to finish before the native side is told below that it can call the page.
  await mountCallSurface();
  void loadRest();
  // Tells the native side that it can call the page now.
  QoApi.kwsAppConfigService.serviceDidSetup().catch((error) => logger.warn('serviceDidSetup', error));
}

/**
 * Logs its own failure instead of throwing, so the start still goes on to report to the native
 * side.
 */
async function mountCallSurface(): Promise<void> {
  try {
    const { initBridgeRpc } = await askTwice(() => import('../device-src-bridge/core/bridge-rpc'));
    initBridgeRpc();
  } catch (error) {
    logger.error('the call surface could not be loaded', error);
  }
}

void start();
