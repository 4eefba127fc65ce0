import { type BridgeRequest, dispatchNativeMessage, type MiddleCenter, middleCenter } from './hub';

type Page = Pick<Window, 'parent' | 'top' | 'addEventListener'>;

/** Links the hub to the app around the page: the Android bridge object or the iOS message handler. */
export function connectNative(hub: MiddleCenter = middleCenter, page: Page = window): void {
  if (page.parent !== page) {
    page.addEventListener('message', ({ source, data }) => {
      // Another window must not be able to answer the page's calls in the app's name.
      if (source !== page && source !== page.parent && source !== page.top) return;
      if (data?.from === 'app' && data.resultData) dispatchNativeMessage(data.resultData, hub);
    });
  } else {
    globalThis.openApi = {
      linkNativeCallBack: (message: string | object) => dispatchNativeMessage(message, hub),
    };
  }
  // A reloaded page also gets the answers to the old page's calls, so the numbers start at random. Up to 1e7 they are exact
  // in every numeric type.
  hub.count = Math.floor(Math.random() * 1e7);
  hub.delegate = { request: postToApp };
}

function postToApp(request: BridgeRequest): void {
  const text = JSON.stringify(request);
  if (globalThis.LinkNative) globalThis.LinkNative.postMessage(text);
  else globalThis.webkit?.messageHandlers?.LinkNative?.postMessage({ parameters: text });
}
