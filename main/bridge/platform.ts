/** What the Android app puts on the page's global object. */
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
  /** Of the iOS web view. */
  var webkit:
    | {
        messageHandlers?: Partial<
          Record<'LinkNative' | 'openNativeAction' | 'updateToken', ScriptMessageHandler>
        >;
      }
    | undefined;
  /** What the native side calls in the page. */
  var openApi: Record<string, (...args: never[]) => unknown> | undefined;
  var appVersion: string | undefined;
}

export const gLinkGlobal = {
  /** What a message of the native side is: an answer, or an event. */
  LinkReponseType: { common: 0, listener: 1 },
  LinkResponseCode: { success: 0 },
  get gLinkIsAndroid(): boolean {
    return Boolean(globalThis.LinkNative);
  },
  /** The address prefix under which the page fetches files of the app. */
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
