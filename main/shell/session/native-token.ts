interface TokenMessage {
  token: string;
  /** The address of the account pages. The native app stores the login cookie for it. */
  url: string;
}

/** Sends the login to the native app's receiver. An empty message deletes its cookie. */
export function sendTokenToApp(message: TokenMessage): void {
  globalThis.updateToken?.postMessage(JSON.stringify(message));
  globalThis.webkit?.messageHandlers?.updateToken?.postMessage(message);
}
