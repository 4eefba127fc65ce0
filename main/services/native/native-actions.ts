/*
 * Carries the page's wishes to the native app by two routes. Calls in the table go through the
 * `xnative` client and can bring back an answer, within limits from two seconds to a day. The
 * other actions are posted to a handler of the web view and return nothing; three of them first
 * call the function of the same name on `LinkNative`. The count of open warnings is the state kept
 * between calls.
 */
import { gLinkGlobal } from '../../bridge/platform';
import { hookLocalStorage } from '../mirrored-storage';
import { call, nativeClient } from '../native-client';

const ONE_HOUR = 3_600_000;
const ONE_DAY = 24 * ONE_HOUR;

type Values = (...values: unknown[]) => unknown;

/** Sends the values as a list of the given length. `defaults` belong to its last entries. */
function padded(length: number, defaults: unknown[]) {
  // With length 9 and four defaults, entry 5 takes defaults[5 - 9 + 4], which is the first one.
  // Entries 0 to 4 have no default and stay undefined when omitted. Values beyond the length are
  // dropped.
  return (...values: unknown[]) =>
    Array.from({ length }, (_, at) =>
      values[at] === undefined ? defaults[at - length + defaults.length] : values[at],
    );
}

const calls = {
  print: call<(a: unknown, b: unknown, c: unknown) => unknown>(150_000),
  takePicture: call<Values>(ONE_HOUR, { params: padded(13, [[], '', 0, '', true, true, '', 0]) }),
  correctPicture: call<Values>(ONE_HOUR, { params: padded(9, [[], '', '', 0]) }),
  startVideoRecordAndCorrect: call<(value: unknown) => unknown>(ONE_HOUR),
  deviceDidConnect: call<(connected: boolean) => unknown>(ONE_HOUR),
  copyToPasteboard: call<(text: string) => unknown>(ONE_HOUR),
  pasteFromPasteboard: call<() => string>(ONE_HOUR),
  pasteboardHaveContent: call<() => boolean>(2000),
  updateLanguageType: call<(language: string) => unknown>(5000),
  openWebInApp: call<(url: string) => unknown>(5000),
  isNetConnection: call<() => boolean>(5000),
  isAllowReviews: call<() => boolean>(5000),
  showAppReviews: call(5000),
  generateImpactFeedback: call(5000),
  importFileToCanvas: call<(value: unknown) => unknown>(ONE_DAY),
  getLanguageText: call<(key: string) => string>(3000),
};

function postAction(method: string, values: Record<string, unknown> = {}): void {
  // Where the handler does not exist, the optional chain ends and the action is silently skipped.
  globalThis.webkit?.messageHandlers?.openNativeAction?.postMessage({ method, ...values });
}

/** Actions of the native app for the page. Actions without an answer are only posted, and only on iOS. */
export class NativeActionsClient extends nativeClient('xnative', calls) {
  private openWarnings = 0;

  openSafari(url: string): void {
    postAction('openUrl', { url });
  }

  shareFile(url: string): void {
    postAction('shareFile', { url });
  }

  needBackgroundTask(isNeed: boolean): void {
    postAction('needBackgroundTask', { isNeed });
  }

  /** Several devices may warn at the same time. The warning lasts until the last of their dialogs is closed. */
  deviceWarning(isWarning: boolean): void {
    // Two openings and one closing leave 1, so the warning stays on; the second closing ends it.
    // The floor of 0 keeps a surplus closing from cancelling the next opening.
    this.openWarnings = Math.max(0, this.openWarnings + (isWarning ? 1 : -1));
    postAction('deviceWarning', { isWarning: this.openWarnings > 0 });
  }

  mainWindowLoaded(): void {
    globalThis.LinkNative?.mainWindowLoaded?.();
    postAction('mainWindowLoaded');
  }

  refreshAllSubWebView(): void {
    globalThis.LinkNative?.refreshAllSubWebView?.();
    postAction('refreshAllSubWebView');
  }

  finishInit(): void {
    globalThis.LinkNative?.finishInit?.();
    postAction('finishInit');
  }

  checkIsAndroid(): boolean {
    return gLinkGlobal.gLinkIsAndroid;
  }

  checkIsIOS(): boolean {
    return Boolean(globalThis.webkit?.messageHandlers?.LinkNative);
  }

  isApp(): boolean {
    return !gLinkGlobal.isBrowser();
  }

  hookLocalStorage(): void {
    // The bare name is the imported function, not this method, so there is no recursion.
    if (this.checkIsIOS()) hookLocalStorage();
  }
}
