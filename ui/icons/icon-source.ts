/** Symbols of the page's sprite, which keep their own colours. */
export const isSymbol = (name: string) => name.endsWith('-colorful');

/** Symbols that draw part of their shape in the current text colour. */
export const isDuotone = (name: string) => name.includes('-duotone-');

export const isImageAddress = (name: string) => /[/.]|^data:/.test(name);
