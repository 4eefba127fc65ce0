/** Theme variables keyed in camel case: `buttonBorderRadiusTiny` sets `--ovd-button-border-radius-tiny`. */
export type ThemeVars = Record<string, string | number>;

type CssVars = Record<string, string>;

/** Digits are separate parts of the name: `green60` becomes `green-60`. */
function kebabCase(key: string): string {
  return key
    .replace(/([A-Z])/g, (letter) => `-${letter.toLowerCase()}`)
    .replace(/([a-z])(\d)/g, '$1-$2')
    .replace(/^-/, '');
}

export function themeVarsToCss(vars: ThemeVars): CssVars {
  return Object.fromEntries(
    Object.entries(vars).map(([key, value]) => [`--ovd-${kebabCase(key)}`, String(value)]),
  );
}

/** Sets the new variables on the root of the document, and removes those that only the previous set had. */
export function applyRootThemeVars(next: CssVars, previous: CssVars = {}): void {
  const { style } = document.documentElement;
  for (const [name, value] of Object.entries(next)) style.setProperty(name, value);
  for (const name of Object.keys(previous)) if (!(name in next)) style.removeProperty(name);
}
