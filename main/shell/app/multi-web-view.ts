/*
 * Lets this web view open and close other pages of the native app and call functions in the main
 * window. Requests leave through callShell, as a direct call on Android and as a posted message on
 * iOS. A call to the main window gets an id, and its promise waits in a map until
 * receiveAsyncResult is called with the same id. In the other direction, mainInterfaceManager
 * holds the objects whose methods can be called by name.
 */
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { appManager } from './app-manager';

const logger = createLogger('[MultiWebView]');

/** Calls the native app around the page. Only Android returns a result. */
function callShell(method: string, ...args: unknown[]): unknown {
  const android = globalThis.LinkNative as unknown as
    | Record<string, (...args: unknown[]) => unknown>
    | undefined;
  // The function is called on the `android` object itself, so it keeps its receiver. A method that
  // this app lacks gives undefined.
  if (android) return android[method]?.(...args);
  // If there is no such message handler, as in a desktop browser, the call does nothing.
  globalThis.webkit?.messageHandlers?.openNativeAction?.postMessage({ method, data: args });
}

const FAREWELLS: Record<string, string> = {
  'editor.html': '======== 退出编辑器 ========',
  'screen_save.html': '======== 退出屏保 =========',
};

export const multiWebViewMethod = {
  showPage(page: string): unknown {
    logger.log('showPage', page);
    void QoApi.logger.flush();
    return callShell('showPage', page);
  },
  showDialogPage(page: string): unknown {
    logger.log('showDialogPage', page);
    void QoApi.logger.flush();
    return callShell('showDialogPage', page);
  },
  finishPage(page: string): unknown {
    // The query is cut off for the lookup, so "editor.html?isFinish=1" finds the text of
    // "editor.html".
    const farewell = FAREWELLS[page.split('?')[0]!];
    if (farewell) logger.log(farewell);
    if (!location.pathname.includes(page)) void QoApi.logger.flush();
    return callShell('finishPage', page);
  },
  hideWebviewPage: (page: string) => callShell('hideWebviewPage', page),
  showWebviewPage: (page: string) => callShell('showWebviewPage', page),
  updateScreenSaverInfo: (info: unknown) => callShell('updateScreenSaverInfo', JSON.stringify(info)),
  callMainInterfaceMethod: (name: string, method: string, callId: string, params: unknown = {}) =>
    callShell('callMainInterfaceMethod', name, method, callId, JSON.stringify(params)),
};

/**
 * The resolvers of calls still without an answer, by call id. An entry stays until its result
 * comes.
 */
const waiting = new Map<string, (result: unknown) => void>();
let lastCallId = 1;

/** Calls an interface of the main window's web view. There is no time limit. */
export function callMainWindowAsync(name: string, method: string, params: unknown = {}): Promise<unknown> {
  // Raised before use, so the first id is "2". Ids are unique only within this page.
  const callId = String(++lastCallId);
  return new Promise((resolve) => {
    // Stored before the call goes out, so that even an answer that comes during the call finds its
    // resolver.
    waiting.set(callId, resolve);
    // The main window expects the parameters as JSON text inside the JSON text.
    multiWebViewMethod.callMainInterfaceMethod(name, method, callId, JSON.stringify(params));
  });
}

export function receiveAsyncResult(callId: string, result: unknown): void {
  // The entry is removed before the promise is resolved. A second answer with the same id, or one
  // with an unknown id, has no effect.
  const resolve = waiting.get(callId);
  waiting.delete(callId);
  resolve?.(result);
}

type Interface = Record<string, (params: unknown) => unknown>;

/** The interfaces of this web view that other web views may call. */
export const mainInterfaceManager = {
  interfaces: new Map<string, Interface>(),

  registerInterface(name: string, target: Interface): void {
    // Registering a name again replaces the earlier object.
    this.interfaces.set(name, target);
  },
  getInterface(name: string): Interface | undefined {
    return this.interfaces.get(name);
  },
  invokeFunction(name: string, method: string, params: unknown = {}): unknown {
    // An unknown name or method gives undefined instead of an error, so the caller cannot tell it
    // from a method that returns nothing.
    return this.interfaces.get(name)?.[method]?.(params);
  },
};

export function closeEditorPage(): void {
  // Only Android provides LinkNative, so elsewhere this does nothing.
  if (globalThis.LinkNative && appManager.isUseMultiWebView()) {
    multiWebViewMethod.finishPage('editor.html?isFinish=1');
  }
}
