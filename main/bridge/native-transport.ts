import { type BridgeRequest, dispatchNativeMessage, type MiddleCenter, middleCenter } from './hub';

type Page = Pick<Window, 'parent' | 'top' | 'addEventListener'>;

/** Links the hub to the app around the page: the Android bridge object or the iOS message handler. */
export function connectNative(hub: MiddleCenter = middleCenter, page: Page = window): void {
  if (page.parent !== page) {
    page.addEventListener('message', ({ source, data }) => {
      // Any other window could answer the page's calls in the app's name.
      if (source !== page && source !== page.parent && source !== page.top) return;
      if (data?.from === 'app' && data.resultData) dispatchNativeMessage(data.resultData, hub);
    });
  } else {
    globalThis.openApi = {
      linkNativeCallBack: (message: string | object) => dispatchNativeMessage(message, hub),
    };
  }
  // A page that was loaded anew hears the answers to the last one's calls, too. Up to 1e7 any kind of number is exact.
  hub.count = Math.floor(Math.random() * 1e7);
  hub.delegate = { request: postToApp };
}

function postToApp(request: BridgeRequest): void {
  const text = JSON.stringify(request);
  if (globalThis.LinkNative) globalThis.LinkNative.postMessage(text);
  else globalThis.webkit?.messageHandlers?.LinkNative?.postMessage({ parameters: text });
}
