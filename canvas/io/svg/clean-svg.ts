import { isImageDataURL } from '../../displays/bitmap/image-conversion';
import { harmlessCss } from './harmless-css';

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg';

/** What the import reads. All else could run, fetch or change the drawing, or it shows nothing here. */
const READ_ELEMENTS: ReadonlySet<string> = new Set([
  ...['svg', 'g', 'a', 'switch', 'defs', 'symbol', 'use', 'style'],
  ...['path', 'rect', 'circle', 'ellipse', 'line', 'polyline', 'polygon', 'image'],
  ...['text', 'tspan', 'textPath'],
  ...['linearGradient', 'radialGradient', 'stop', 'clipPath', 'mask', 'pattern'],
]);

/** Which addresses an element may keep. */
const KEPT_ADDRESSES: Readonly<Record<string, (address: string) => boolean>> = {
  image: isImageDataURL,
  // Not for the browser: the import takes these apart itself.
  use: () => true,
  textPath: (address) => address.startsWith('#'),
  linearGradient: (address) => address.startsWith('#'),
  radialGradient: (address) => address.startsWith('#'),
};

/**
 * Takes out all that would run or load elsewhere. What was parsed is cleaned itself; what lies in a page is copied into
 * a document where nothing runs first.
 */
export function cleanSvg(source: Element): SVGSVGElement {
  let root = source as SVGSVGElement;
  if (source.ownerDocument.defaultView) {
    const inert = document.implementation.createDocument(SVG_NAMESPACE, 'svg');
    root = inert.importNode(root, true);
  }
  for (const element of root.querySelectorAll('*')) {
    if (element.namespaceURI !== SVG_NAMESPACE || !READ_ELEMENTS.has(element.localName)) element.remove();
    else cleanElement(element);
  }
  cleanElement(root);
  return root;
}

function cleanElement(element: Element): void {
  const { attributes, localName: kind } = element;
  // From the end, since some go.
  for (let at = attributes.length - 1; at >= 0; at--) {
    const attribute = attributes[at]!;
    const { localName, value } = attribute;
    if (localName === 'd') continue;
    if (localName === 'href') {
      if (!KEPT_ADDRESSES[kind]?.(value.trim())) element.removeAttributeNode(attribute);
    } else if (/^on/i.test(localName)) element.removeAttributeNode(attribute);
    else if (value.includes('(') || value.includes('\\')) attribute.value = harmlessCss(value);
  }
  if (kind === 'style') element.textContent = harmlessCss(element.textContent ?? '');
  if (kind === 'switch') keepFirstChoice(element);
}

/** Of the parts of a `switch` one sees the first that suits. */
function keepFirstChoice(element: Element): void {
  const suits = (part: Element) => {
    const languages = part
      .getAttribute('systemLanguage')
      ?.toLowerCase()
      .split(/[\s,]+/);
    const own = navigator.language.toLowerCase();
    return (
      READ_ELEMENTS.has(part.localName) &&
      !part.hasAttribute('requiredExtensions') &&
      (!languages || languages.some((language) => own === language || own.startsWith(`${language}-`)))
    );
  };
  const parts = [...element.children];
  const shown = parts.find(suits);
  for (const part of parts) if (part !== shown) part.remove();
}

/** Of `use` elements, images and gradients. */
export function readHref(element: Element): string {
  const address =
    element.getAttribute('href') ?? element.getAttributeNS('http://www.w3.org/1999/xlink', 'href');
  return (address ?? '').trim();
}

/** The element that a computed paint, clip path or mask names. */
export const readUrlId = (reference: string): string | undefined =>
  /^url\(["']?#(.*?)["']?\)/.exec(reference)?.[1];
