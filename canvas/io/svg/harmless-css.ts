/** What names an address without `url`. */
const ADDRESS_FUNCTIONS = /(?:-webkit-)?(?:image-set|image|src)\s*\(/gi;
/** At-rules that load, and selectors that reach the host of the drawing. */
const REACHING_OUT = /@(?:import|font-face)|:host(?:-context)?/gi;
const URL_START = /url\(([\s"']*)([^\s"']?)/gi;

/** A drawing may have a look for dark pages. The canvas, and what is made, are light. */
const PAGE_SCHEME = /prefers-color-scheme\s*:\s*(\w+)/gi;

/** CSS that can name nothing but elements of its own document: each address becomes one that isn't there. */
export function harmlessCss(css: string): string {
  return (
    css
      // Escapes can spell any name.
      .replaceAll('\\', '')
      // In a page, the drawing is no root.
      .replaceAll(':root', ':not(svg *):is(svg)')
      .replace(PAGE_SCHEME, (_, scheme) => (/^dark$/i.test(scheme) ? 'max-width: 0' : 'min-width: 0'))
      .replace(REACHING_OUT, (name) => `${name.charAt(0)}none`)
      .replace(ADDRESS_FUNCTIONS, 'none(')
      .replace(URL_START, (all, quote, first) => (first === '#' ? all : `url(${quote}#${first}`))
  );
}
