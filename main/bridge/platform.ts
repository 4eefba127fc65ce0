/** The object that the Android app adds to the page's globals. */
export interface AndroidBridge {
  postMessage(request: string): void;
  getAPPHomePath(): string;
  getAppMainPath(): string;
  getAppVersion(): string;
  i18n(key: string, parameters?: string): string;
  mainWindowLoaded?(): void;
  refreshAllSubWebView?(): void;
  finishInit?(): void;
  playVideo?(address: string): void;
}

interface ScriptMessageHandler {
  postMessage(message: unknown): void;
}

declare global {
  var LinkNative: AndroidBridge | undefined;
  /** Added by the iOS web view. */
  var webkit:
    | {
        messageHandlers?: Partial<
          Record<'LinkNative' | 'openNativeAction' | 'updateToken', ScriptMessageHandler>
        >;
      }
    | undefined;
  /** Functions of the page that the native side calls. */
  var openApi: Record<string, (...args: never[]) => unknown> | undefined;
  var appVersion: string | undefined;
}

export const gLinkGlobal = {
  /** The kinds of messages from the native side: answers and events. */
  LinkReponseType: { common: 0, listener: 1 },
  LinkResponseCode: { success: 0 },
  get gLinkIsAndroid(): boolean {
    return Boolean(globalThis.LinkNative);
  },
  /** The prefix of the addresses at which the page loads files of the app. */
  get gLinkFetchHost(): string {
    return this.gLinkIsAndroid ? '' : 'vyxfetch://vyxfile';
  },
  /** True outside of the app. */
  isBrowser(): boolean {
    return !globalThis.LinkNative && !globalThis.webkit?.messageHandlers?.LinkNative;
  },
};

/** Whether the page runs in the app. */
export let isNativeEnvironment = !gLinkGlobal.isBrowser();

export function setNativeEnvironment(isNative: boolean): void {
  isNativeEnvironment = isNative;
}
