import './colors.css';
import { watch } from 'vue';
import { DarkModeManager } from './dark-mode-manager';
import { fontFaceLoader } from './font-face-loader';
import { ThemeColorManager } from './theme-color-manager';

/** Sets the page's font and colours, and follows the system's appearance. */
export function startTheme(): void {
  void fontFaceLoader.init();
  DarkModeManager.startSystemSync();
  ThemeColorManager.init();
  watch(DarkModeManager.isDarkMode, () => {
    ThemeColorManager.setPrimaryColor(ThemeColorManager.primaryColor.value);
  });
}
