import { isImageDataURL } from '../../displays/bitmap/image-conversion';
import { harmlessCss } from './harmless-css';

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg';

/**
 * The elements that the import reads. Others are removed: they could run, load or change something, or they would show
 * nothing.
 */
const READ_ELEMENTS: ReadonlySet<string> = new Set([
  ...['svg', 'g', 'a', 'switch', 'defs', 'symbol', 'use', 'style'],
  ...['path', 'rect', 'circle', 'ellipse', 'line', 'polyline', 'polygon', 'image'],
  ...['text', 'tspan', 'textPath'],
  ...['linearGradient', 'radialGradient', 'stop', 'clipPath', 'mask', 'pattern'],
]);

/** The elements that may keep an address, and which ones. */
const KEPT_ADDRESSES: Readonly<Record<string, (address: string) => boolean>> = {
  image: isImageDataURL,
  // The import itself resolves these. The browser never follows them.
  use: () => true,
  textPath: (address) => address.startsWith('#'),
  linearGradient: (address) => address.startsWith('#'),
  radialGradient: (address) => address.startsWith('#'),
};

/**
 * Removes everything that would run code or load something. A parsed document is cleaned in place. An element of a page is
 * first copied into a document where nothing runs.
 */
export function cleanSvg(source: Element): SVGSVGElement {
  let root = (source.namespaceURI ? source : asSvg(source)) as SVGSVGElement;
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

/** Drawings that were copied from the code of a web page often lack the namespace, without which nothing is shown. */
function asSvg(source: Element): Element {
  const text = new XMLSerializer().serializeToString(source);
  const named = text.replace('<svg', `<svg xmlns="${SVG_NAMESPACE}"`);
  return new DOMParser().parseFromString(named, 'image/svg+xml').documentElement;
}

function cleanElement(element: Element): void {
  const { attributes, localName: kind } = element;
  // From the end, as attributes are removed on the way.
  for (let at = attributes.length - 1; at >= 0; at--) {
    const attribute = attributes[at]!;
    const { localName, value } = attribute;
    if (localName === 'd') continue;
    if (localName === 'href') {
      if (kind === 'image') nameFileType(attribute);
      if (!KEPT_ADDRESSES[kind]?.(attribute.value.trim())) element.removeAttributeNode(attribute);
    } else if (/^on/i.test(localName)) element.removeAttributeNode(attribute);
    else if (value.includes('(') || value.includes('\\')) attribute.value = harmlessCss(value);
  }
  if (kind === 'style') element.textContent = harmlessCss(element.textContent ?? '');
  if (kind === 'switch') keepFirstChoice(element);
}

/** Some editors leave out the type of the pictures in a drawing, which are PNG or JPEG files. */
function nameFileType(address: Attr): void {
  const [start, jpeg] = /^\s*data:;base64,\s*(\/9j\/)?/.exec(address.value) ?? [];
  if (start) address.value = address.value.replace('data:', `data:image/${jpeg ? 'jpeg' : 'png'}`);
}

/** Keeps only the first part of a `switch` that matches, as browsers show only that. */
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

/** The address in a `use` element, an image or a gradient. */
export function readHref(element: Element): string {
  const address =
    element.getAttribute('href') ?? element.getAttributeNS('http://www.w3.org/1999/xlink', 'href');
  return (address ?? '').trim();
}

/** The id of the element to which a computed paint, clip path or mask refers. */
export const readUrlId = (reference: string): string | undefined =>
  /^url\(["']?#(.*?)["']?\)/.exec(reference)?.[1];
