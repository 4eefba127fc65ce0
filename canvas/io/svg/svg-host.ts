import { defaultTextStyle } from '../../vocab/defaults';

/**
 * Where a drawing lies while it is read: computed styles exist only in a page. Its own style sheets apply inside of the
 * host, those of the page don't. "collapse" hides it like "hidden", and tells the two apart.
 */
export function createSvgHost(svg: SVGSVGElement): HTMLElement {
  const host = document.createElement('div');
  host.id = 'load-svg-host';
  // Parts may say that they are visible, and would lie over the page and take its taps.
  host.style.cssText = 'position: fixed; visibility: hidden; clip-path: inset(100%);';
  const container = document.createElement('div');
  container.id = `load-svg-container-${Date.now()}`;
  const style = document.createElement('style');
  // The margin tells how large a text is drawn. Its `fontSize` is what Android enlarges for readers, to 8px at least.
  style.textContent = `
    #${container.id} { all: initial; color-scheme: light; visibility: collapse; font-family: ${defaultTextStyle.fontFamily}; font-size: 16px; }
    #${container.id} * { animation: none !important; transition: none !important; color-scheme: inherit !important; scroll-margin-top: 1em !important; }`;
  container.append(style, svg);
  host.attachShadow({ mode: 'open' }).append(container);
  return host;
}
