import { gLinkGlobal } from '@/main/bridge/platform';
import { localization } from '../localization/localization';
import { appManager } from './app-manager';

/**
 * The text of a message key from the native app, which knows the user's language packs too. In a desktop
 * browser, where nobody would answer the prompt, the page's own texts serve, and also for what the app's packs lack:
 * extensions bring texts that only the page knows.
 */
export function translateViaHost(key: string, params?: Record<string, unknown>): string {
  if (!appManager.isUseMultiWebView() || gLinkGlobal.isBrowser()) {
    return localization.text(key, params);
  }
  const parameters = params ? JSON.stringify(params) : '';
  const text = globalThis.LinkNative ? globalThis.LinkNative.i18n(key, parameters) : prompt(key, parameters);
  // Packs may answer a key that they lack with itself.
  return text && text !== key ? text : localization.text(key, params);
}
