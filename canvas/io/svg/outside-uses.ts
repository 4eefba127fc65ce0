import { createTaggedLogger } from '@/common/log';
import { fetchNamed } from '../../displays/bitmap/outside-file';
import { cleanSvg, readHref } from './clean-svg';
import { inlineUses, type OutsideDocuments } from './inline-uses';

const log = createTaggedLogger('[svg]');

const PATIENCE_MS = 10_000;

/** The text of a document from elsewhere. */
export type FetchText = (url: string) => Promise<string>;

const fetchText: FetchText = async (url) => (await fetchNamed(url, AbortSignal.timeout(PATIENCE_MS))).text();

/** Fetches the documents that `use` elements name, by the address as it is written. Only https is asked. */
async function fetchOutsideUses(root: Element, fetchDocument = fetchText): Promise<OutsideDocuments> {
  const addresses = new Set<string>();
  for (const use of root.querySelectorAll('use')) {
    const [address] = readHref(use).split('#');
    if (address) addresses.add(address);
  }
  const documents = new Map<string, Element>();
  await Promise.all(
    [...addresses].map(async (address) => {
      try {
        const { href, protocol } = new URL(address, document.baseURI);
        if (protocol !== 'https:') throw new Error(`${href} is not asked`);
        const fetched = cleanSvg(parseSvg(await fetchDocument(href)));
        // What it names itself stays away: one document could name the next one without end.
        for (const use of fetched.querySelectorAll('use')) if (!readHref(use).startsWith('#')) use.remove();
        documents.set(address, fetched);
      } catch (error) {
        log.warn('A document that a drawing names could not be read:', error);
      }
    }),
  );
  return documents;
}

/** The root element of a document that nothing runs in; fails for what is no drawing. */
export function parseSvg(text: string): SVGSVGElement {
  const root = new DOMParser().parseFromString(text, 'image/svg+xml').documentElement;
  if (root.localName !== 'svg' || root.querySelector('parsererror')) throw new Error('This is no SVG');
  return root as unknown as SVGSVGElement;
}

/** The drawing alone, as the import reads it. */
export async function prepareSvg(source: Element, fetchDocument?: FetchText): Promise<SVGSVGElement> {
  const root = cleanSvg(source);
  if (!root.querySelector('use')) return root;
  const outside = await fetchOutsideUses(root, fetchDocument);
  inlineUses(root, outside);
  adoptGradients(root, outside);
  return root;
}

/** Copies from other documents may be painted with gradients of these. */
function adoptGradients(root: Element, outside: OutsideDocuments): void {
  for (const document of outside.values()) {
    for (const gradient of document.querySelectorAll('linearGradient, radialGradient')) {
      if (!root.querySelector(`[id="${CSS.escape(gradient.id)}"]`)) root.append(gradient);
    }
  }
}
