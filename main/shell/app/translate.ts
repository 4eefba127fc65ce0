import { gLinkGlobal } from '@/main/bridge/platform';
import { localization } from '../localization/localization';
import { appManager } from './app-manager';

/**
 * The text of a message key from the native app, which also knows the user's language packs. In a desktop browser the page's
 * own texts are used, as nobody would answer the prompt. They are also used for texts that the app lacks, such as those of
 * extensions.
 */
export function translateViaHost(key: string, params?: Record<string, unknown>): string {
  if (!appManager.isUseMultiWebView() || gLinkGlobal.isBrowser()) {
    return localization.text(key, params);
  }
  const parameters = params ? JSON.stringify(params) : '';
  const text = globalThis.LinkNative ? globalThis.LinkNative.i18n(key, parameters) : prompt(key, parameters);
  // If a pack lacks a key, the app may return the key itself.
  return text && text !== key ? text : localization.text(key, params);
}
