/** CSS functions that load an address without `url`. */
const ADDRESS_FUNCTIONS = /(?:-webkit-)?(?:image-set|image|src)\s*\(/gi;
/** At-rules that load something, and selectors that affect the element around the drawing. */
const REACHING_OUT = /@(?:import|font-face)|:host(?:-context)?/gi;
const URL_START = /url\(([\s"']*)([^\s"']?)/gi;

/** A drawing may have other colours for dark pages. The canvas and the materials are light. */
const PAGE_SCHEME = /prefers-color-scheme\s*:\s*(\w+)/gi;

/** Changes CSS so that it can only refer to elements of its own document. All other addresses are made invalid. */
export function harmlessCss(css: string): string {
  return (
    css
      // Removes escapes, as they could hide any of the names below.
      .replaceAll('\\', '')
      // Inside of a page, the drawing isn't the root.
      .replaceAll(':root', ':not(svg *):is(svg)')
      .replace(PAGE_SCHEME, (_, scheme) => (/^dark$/i.test(scheme) ? 'max-width: 0' : 'min-width: 0'))
      .replace(REACHING_OUT, (name) => `${name.charAt(0)}none`)
      .replace(ADDRESS_FUNCTIONS, 'none(')
      .replace(URL_START, (all, quote, first) => (first === '#' ? all : `url(${quote}#${first}`))
  );
}
