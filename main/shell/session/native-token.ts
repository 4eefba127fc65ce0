interface TokenMessage {
  token: string;
  /** The account pages' address, for which the native app keeps the login cookie. */
  url: string;
}

/** Hands the login to whichever receiver the native app offers; an empty message drops its cookie. */
export function sendTokenToApp(message: TokenMessage): void {
  globalThis.updateToken?.postMessage(JSON.stringify(message));
  globalThis.webkit?.messageHandlers?.updateToken?.postMessage(message);
}
