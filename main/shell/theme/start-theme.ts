import './colors.css';
import { watch } from 'vue';
import { DarkModeManager } from './dark-mode-manager';
import { fontFaceLoader } from './font-face-loader';
import { ThemeColorManager } from './theme-color-manager';

/** Gives the page its font and colours, and keeps them in step with the system's appearance. */
export function startTheme(): void {
  void fontFaceLoader.init();
  DarkModeManager.startSystemSync();
  ThemeColorManager.init();
  watch(DarkModeManager.isDarkMode, () => {
    ThemeColorManager.setPrimaryColor(ThemeColorManager.primaryColor.value);
  });
}
