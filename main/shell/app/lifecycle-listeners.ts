/*
 * Passes the native app's web view events on to listeners in the page. The app calls
 * lifecycleHooks, which forward to LifecycleListeners. That object first records the new state, if
 * the event has one, and then calls the listeners of that event in the order in which their keys
 * were added. Each event has its own map, so one key can be used for several events.
 */
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[LifecycleListeners]');

// biome-ignore lint/suspicious/noExplicitAny: each event has a value of its own
type Listener = (value?: any) => void;

const resume = new Map<string, Listener>();
const pause = new Map<string, Listener>();
const refresh = new Map<string, Listener>();
const webviewClose = new Map<string, Listener>();
const windowFocus = new Map<string, Listener>();
const keyboardHeight = new Map<string, Listener>();
const darkMode = new Map<string, Listener>();
/**
 * remove() goes through this list. A map that is missing here would keep its listeners after their
 * removal.
 */
const ALL = [resume, pause, refresh, webviewClose, windowFocus, keyboardHeight, darkMode];

function adder(listeners: Map<string, Listener>) {
  return (key: string, callback: Listener): void => {
    // Adding a second listener under the same key for the same event replaces the first, so keys
    // must differ between independent users.
    listeners.set(key, callback);
  };
}

/** If one listener fails, the others are still called: a connection may depend on them. */
function notify(listeners: Map<string, Listener>, value?: unknown): void {
  // A Map is iterated live: a listener removed by an earlier one is not called any more, and one
  // added during the run is still called.
  for (const [key, callback] of listeners) {
    try {
      callback(value);
    } catch (error) {
      logger.error(`listener ${key} failed:`, error);
    }
  }
}

/** Listeners for events of the web view that the native app reports. Each has a key. */
export const LifecycleListeners = {
  isActive: undefined as boolean | undefined,
  isFocused: undefined as boolean | undefined,
  keyboardHeight: undefined as number | undefined,

  add: adder(resume),
  addStop: adder(pause),
  addRefresh: adder(refresh),
  addListenserWebviewClose: adder(webviewClose),
  addWindowFocusListener: adder(windowFocus),
  addKeyboardHeightListener: adder(keyboardHeight),
  addDarkModeNativeListener: adder(darkMode),

  // Removes the key from all events at once. There is no way to remove it from a single event.
  remove(key: string): void {
    for (const listeners of ALL) listeners.delete(key);
  },

  onActivity(): void {
    // The flag is set before the listeners run, so that they already see the new state. The other
    // methods that store a value keep this order too.
    this.isActive = true;
    notify(resume);
  },
  onPause(): void {
    this.isActive = false;
    notify(pause);
  },
  refresh: () => notify(refresh),
  didClosewebview: () => notify(webviewClose),
  onWindowFocusChanged(focused: boolean): void {
    this.isFocused = focused;
    notify(windowFocus, focused);
  },
  onKeyboardHeightChanged(height: number): void {
    this.keyboardHeight = height;
    notify(keyboardHeight, height);
  },
  onDarkModeNativeChange: (value: unknown) => notify(darkMode, value),
  getKeyboardHeight(): number | undefined {
    return this.keyboardHeight;
  },
};

/** The functions of `openApi` that the native app calls. */
export const lifecycleHooks = {
  // The hooks name LifecycleListeners instead of using `this`, because they are copied to another
  // object, `openApi`. The methods they call do use `this` and must be called on
  // LifecycleListeners itself.
  onPause(a?: unknown, b?: unknown): void {
    logger.log('[openApi] onPause', a, b);
    LifecycleListeners.onPause();
    // This closes the soft keyboard.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  },
  onDidActive(a?: unknown, b?: unknown): void {
    logger.log('[openApi] onDidActive', a, b);
    LifecycleListeners.onActivity();
  },
  onWindowFocusChanged: (focused: boolean) => LifecycleListeners.onWindowFocusChanged(focused),
  onKeyboardHeightChanged: (height: number) => LifecycleListeners.onKeyboardHeightChanged(height),
  onDarkModeNativeChange: (value: unknown) => LifecycleListeners.onDarkModeNativeChange(value),
};
