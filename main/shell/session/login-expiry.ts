/*
 * Reacts to a login that a service calls expired. handleExpiredLogin first offers the case to a
 * registered override and stops there if one is still set afterwards. Otherwise the editor page of
 * a multi-web-view app passes the logout to the main window and closes itself, while any other
 * page signs out on its own and goes to the login route.
 */
import { closeToast } from '@ovd/ui';
import { createLogger } from '@/main/bridge/logger';
import { appManager } from '../app/app-manager';
import { callMainWindowAsync, multiWebViewMethod } from '../app/multi-web-view';
import { vyxApp } from '../app/vyx-app';
import { cancelAllRequests } from '../http/service-clients';
import { ModuleService } from '../modules/module-service';

const logger = createLogger('[LoginExpiryHandler]');

/** The reaction when a service reports that the login has expired. */
export const LoginExpiryHandler = {
  tokenExpiredOverride: undefined as (() => unknown) | undefined,

  setTokenExpiredOverride(operation: (() => unknown) | undefined): void {
    this.tokenExpiredOverride = operation;
  },

  // The operation stays registered after it has run, so it takes later expiries too. Its result is
  // ignored, and the check comes after the call: an operation that unregisters itself lets the
  // normal logout follow.
  consumeTokenExpired(): boolean {
    this.tokenExpiredOverride?.();
    return this.tokenExpiredOverride !== undefined;
  },

  logout(): void {
    logger.log('logout=======');
    closeToast();
    ModuleService.loginService().logout();
    globalThis._closeSelectDevice?.();
    cancelAllRequests();
    vyxApp.modal?.showToast({
      uniqueId: 'login_status_expired',
      icon: 'error',
      message: 't7k_app.login_status_expired',
    });
    void appManager.router?.replace({ path: '/login', query: { page_mode: 'clearAll' } });
  },
};

export function handleExpiredLogin(): void {
  if (LoginExpiryHandler.consumeTokenExpired()) return;
  if (appManager.isUseMultiWebView() && location.pathname.includes('editor.html')) {
    void callMainWindowAsync('main_http_common', 'logout');
    multiWebViewMethod.finishPage('editor.html');
  } else {
    LoginExpiryHandler.logout();
  }
}
