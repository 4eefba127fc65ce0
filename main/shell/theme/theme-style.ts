/**
 * Names the app's theme styles and modes as constants with literal types.
 */
export const ThemeStyle = { DEFAULT: 'default', VEREL: 'verel' } as const;
export const ThemeMode = { LIGHT: 'light', DARK: 'dark' } as const;
