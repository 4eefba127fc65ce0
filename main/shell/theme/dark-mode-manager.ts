/*
 * Keeps the dark flag in a Vue ref and sends every change through `setDarkMode`, which also stores
 * it and tells the window. The system's preference can drive the same flag while a media query
 * listener is attached. A manual change doesn't end that sync, so the next change of the system
 * replaces it.
 */
import { ref } from 'vue';
import { ThemeMode, ThemeStyle } from './theme-style';

const STORAGE_KEY = 'isDarkMode';

/** Whether the page is dark. Pages and extensions choose their pictures and colours by it. */
export const DarkModeManager = {
  isDarkMode: ref(false),
  mediaQueryList: undefined as MediaQueryList | undefined,
  mediaQueryListener: undefined as ((event: { matches: boolean }) => void) | undefined,

  init({ themeStyle, themeMode }: { themeStyle?: string; themeMode?: string } = {}): void {
    this.setDarkMode(themeStyle === ThemeStyle.VEREL || themeMode === ThemeMode.DARK);
  },

  setDarkMode(flag: boolean): void {
    this.isDarkMode.value = flag;
    localStorage.setItem(STORAGE_KEY, flag ? '1' : '0');
    window.dispatchEvent(new CustomEvent('dark-mode-change', { detail: { isDarkMode: flag } }));
  },

  toggleDarkMode(): void {
    this.setDarkMode(!this.isDarkMode.value);
  },

  startSystemSync(): void {
    if (!window.matchMedia) return;
    // Without this, a second call would leave the earlier listener attached with no reference left
    // to remove it.
    this.stopSystemSync();
    const query = window.matchMedia('(prefers-color-scheme: dark)');
    const listener = ({ matches }: { matches: boolean }) => this.setDarkMode(matches);
    this.mediaQueryList = query;
    this.mediaQueryListener = listener;
    // The query has a `matches` field like its events, so it can set the current state at once.
    listener(query);
    // Older web views only support `addListener`.
    if (query.addEventListener) query.addEventListener('change', listener);
    else query.addListener(listener);
  },

  stopSystemSync(): void {
    const { mediaQueryList: query, mediaQueryListener: listener } = this;
    if (!query || !listener) return;
    if (query.removeEventListener) query.removeEventListener('change', listener);
    else query.removeListener(listener);
    this.mediaQueryList = undefined;
    this.mediaQueryListener = undefined;
  },
};
