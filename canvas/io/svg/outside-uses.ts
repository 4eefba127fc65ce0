import { createTaggedLogger } from '@/common/log';
import { fetchNamed } from '../../displays/bitmap/outside-file';
import { cleanSvg, readHref } from './clean-svg';
import { inlineUses, type OutsideDocuments } from './inline-uses';

const log = createTaggedLogger('[svg]');

const PATIENCE_MS = 10_000;

/** Fetches the text of another document. */
export type FetchText = (url: string) => Promise<string>;

const fetchText: FetchText = async (url) => (await fetchNamed(url, AbortSignal.timeout(PATIENCE_MS))).text();

/** Fetches the documents to which `use` elements refer, by the address as it is written. Only https is allowed. */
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
        // Documents to which this one refers aren't fetched, as there could be an endless chain.
        for (const use of fetched.querySelectorAll('use')) if (!readHref(use).startsWith('#')) use.remove();
        documents.set(address, fetched);
      } catch (error) {
        log.warn('A document that a drawing names could not be read:', error);
      }
    }),
  );
  return documents;
}

/** Parses a drawing into a document where no scripts run. Fails if the text is no SVG. */
export function parseSvg(text: string): SVGSVGElement {
  const root = new DOMParser().parseFromString(text, 'image/svg+xml').documentElement;
  if (root.localName !== 'svg' || root.querySelector('parsererror')) throw new Error('This is no SVG');
  return root as unknown as SVGSVGElement;
}

/** A cleaned copy of the drawing, ready for the import. */
export async function prepareSvg(source: Element, fetchDocument?: FetchText): Promise<SVGSVGElement> {
  const root = cleanSvg(source);
  if (!root.querySelector('use')) return root;
  const outside = await fetchOutsideUses(root, fetchDocument);
  inlineUses(root, outside);
  adoptGradients(root, outside);
  return root;
}

/** Takes over the gradients of other documents, as copied elements may use them. */
function adoptGradients(root: Element, outside: OutsideDocuments): void {
  for (const document of outside.values()) {
    for (const gradient of document.querySelectorAll('linearGradient, radialGradient')) {
      if (!root.querySelector(`[id="${CSS.escape(gradient.id)}"]`)) root.append(gradient);
    }
  }
}
