import { createTaggedLogger } from '@/common/log';
import { readHref } from './clean-svg';

const log = createTaggedLogger('[svg]');

/** More copies than any drawing needs. A few lines of nested `use` elements could ask for billions. */
const MOST_COPIES = 50_000;
/** Attributes that concern only the copy's place, not its look. */
const PLACING = new Set(['x', 'y', 'width', 'height', 'href']);

/** Attributes that are relative to the copy's place. */
const MOVING = new Set(['clip-path', 'mask']);

export type OutsideDocuments = ReadonlyMap<string, Element>;

/**
 * Replaces each `use` element by a copy of its target, so that styles apply to the copy as in a browser. Those that contain
 * themselves, or would make too many copies, are removed.
 */
export function inlineUses(root: Element, outside: OutsideDocuments = new Map()): void {
  new UseInliner(root, outside).inlineIn(root);
  // Those that remain inside of definitions are invisible, but in a page the browser would still follow them, however many
  // there are.
  for (const use of [...root.querySelectorAll('use')]) use.remove();
}

class UseInliner {
  private readonly ids = new Map<Element, Map<string, Element>>();
  private readonly sizes = new Map<Element, number>();
  private left = MOST_COPIES;

  constructor(
    private readonly root: Element,
    private readonly outside: OutsideDocuments,
  ) {}

  /** Nested `use` elements in a copy aren't counted again, as they were included in the copy's size. */
  inlineIn(element: Element, document = this.root, isCopy = false): void {
    for (const child of [...element.children]) {
      if (child.localName === 'symbol' && !isCopy) continue;
      if (child.localName === 'defs') this.inlineInClips(child, document, isCopy);
      else if (child.localName === 'use') this.inline(child, document, isCopy);
      else this.inlineIn(child, document, isCopy);
    }
  }

  /** Clip paths, masks and patterns are the only definitions that are read in place. */
  private inlineInClips(defs: Element, document: Element, isCopy: boolean): void {
    for (const clip of defs.querySelectorAll('clipPath, mask, pattern'))
      this.inlineIn(clip, document, isCopy);
  }

  private inline(use: Element, document: Element, isCopy: boolean): void {
    const found = this.resolve(use, document);
    if (!found) log.error(`SVGScene failed to resolve ${readHref(use)} and SVGUseNode is empty!`);
    const size = found && !isCopy ? this.sizeOf(found.target, found.document) : 0;
    if (!found || size > this.left) {
      if (found) log.error('A drawing holds too many copies of:', readHref(use));
      use.remove();
      return;
    }
    this.left -= size;
    const place = use.ownerDocument.createElementNS(use.namespaceURI, 'g');
    const [x, y] = ['x', 'y'].map((side) => use.getAttribute(side) || '0');
    // A transform knows neither millimetres nor percentages, but the place of an inner drawing does.
    const hasUnit = Number.isNaN(Number(x) + Number(y));
    const moved = use.ownerDocument.createElementNS(use.namespaceURI, hasUnit ? 'svg' : 'g');
    for (const { localName, name, value } of use.attributes) {
      if (PLACING.has(localName) || name.startsWith('xmlns')) continue;
      (MOVING.has(localName) ? moved : place).setAttribute(name, value);
    }
    const copy = this.copy(found.target, use);
    const shift = hasUnit ? { x, y, overflow: 'visible' } : { transform: `translate(${x},${y})` };
    for (const [name, value] of Object.entries(shift)) moved.setAttribute(name, value!);
    moved.append(copy);
    place.append(moved);
    use.replaceWith(place);
    this.inlineIn(moved, found.document, true);
  }

  /** A symbol is shown like a drawing of its own, in the size given by the `use` element. */
  private copy(target: Element, use: Element): Element {
    const document = use.ownerDocument;
    if (target.localName !== 'symbol' && target.localName !== 'svg') return document.importNode(target, true);
    const copy = document.createElementNS(use.namespaceURI, 'svg');
    for (const { name, value } of target.attributes) {
      if (!name.startsWith('xmlns')) copy.setAttribute(name, value);
    }
    for (const side of ['width', 'height']) {
      const length = use.getAttribute(side);
      if (length) copy.setAttribute(side, length);
    }
    for (const child of target.childNodes) copy.append(document.importNode(child, true));
    return copy;
  }

  private resolve(use: Element, document: Element): { target: Element; document: Element } | undefined {
    const [address, id = ''] = readHref(use).split('#');
    const owner = address ? this.outside.get(address) : document;
    const target = owner && this.idsOf(owner).get(decodeId(id));
    return target && { target, document: owner };
  }

  private idsOf(document: Element): Map<string, Element> {
    let ids = this.ids.get(document);
    if (!ids) {
      ids = new Map();
      // Copies are made from the original document, not from one in which `use` elements have already been replaced.
      const written = document.cloneNode(true) as Element;
      for (const element of [written, ...written.querySelectorAll('[id]')]) {
        if (element.id && !ids.has(element.id)) ids.set(element.id, element);
      }
      this.ids.set(document, ids);
    }
    return ids;
  }

  /** The number of elements in the whole copy, including nested ones. Infinite if it contains itself. */
  private sizeOf(target: Element, document: Element): number {
    const known = this.sizes.get(target);
    if (known !== undefined) return known;
    this.sizes.set(target, Number.POSITIVE_INFINITY);
    let size = 1;
    const uses = target.localName === 'use' ? [target] : [];
    for (const element of target.querySelectorAll('*')) {
      size++;
      if (element.localName === 'use') uses.push(element);
    }
    for (const use of uses) {
      const found = this.resolve(use, document);
      if (found) size += this.sizeOf(found.target, found.document);
    }
    this.sizes.set(target, size);
    return size;
  }
}

function decodeId(id: string): string {
  try {
    return decodeURIComponent(id);
  } catch {
    return id;
  }
}
