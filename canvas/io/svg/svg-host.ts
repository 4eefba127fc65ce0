import { defaultTextStyle } from '../../vocab/defaults';

/**
 * The element around a drawing while it is read, as styles are only computed for elements of a page. The drawing's own style
 * sheets apply inside of it, the page's don't. "collapse" hides it like "hidden", but can be told apart from a "hidden" in
 * the drawing.
 */
export function createSvgHost(svg: SVGSVGElement): HTMLElement {
  const host = document.createElement('div');
  host.id = 'load-svg-host';
  // Parts of the drawing may make themselves visible. Without the clip path they would cover the page and catch its taps.
  host.style.cssText = 'position: fixed; visibility: hidden; clip-path: inset(100%);';
  const container = document.createElement('div');
  container.id = `load-svg-container-${Date.now()}`;
  const style = document.createElement('style');
  // WebKit doesn't inherit the baseline, and would put each line of a centred text too high. `scroll-margin-top` gives the
  // size at which a text is drawn. Its `font-size` can't be used, as Android enlarges it for some users, and to at least
  // 8px.
  style.textContent = `
    #${container.id} { all: initial; color-scheme: light; visibility: collapse; font-family: ${defaultTextStyle.fontFamily}; font-size: 16px; }
    #${container.id} * { animation: none !important; transition: none !important; color-scheme: inherit !important; scroll-margin-top: 1em !important; }
    :where(#${container.id} :not([dominant-baseline])) { dominant-baseline: inherit; }`;
  container.append(style, svg);
  host.attachShadow({ mode: 'open' }).append(container);
  return host;
}
