import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import type { Point } from '../../geometry/types';
import type { FontInfo } from '../../text/font-data';
import { splitLetters } from '../../text/graphemes';
import { spacesOf } from '../../text/placement';
import type { TextStyle } from '../../text/text-style';
import { TextDisplay } from './text-display';

const log = createTaggedLogger('[text]');

/** What the import knows about the elements of a drawing. */
export interface SvgTextReader {
  /** Reads font, size, spacing and alignment. */
  readStyle(element: Element): Partial<TextStyle>;
  /** Gives the text the colour, layer, fill and stroke of its element. */
  finish(text: TextDisplay, element: Element): void;
}

/** Unlike the others, a link inside of a text has no coordinates. */
type RunElement = SVGTextElement | SVGTSpanElement | SVGAElement;

/** An element around a run of text, and the number of signs that come before it in its parent. */
interface Level {
  element: RunElement;
  start: number;
}

interface Run {
  pen: Point;
  endsWithSpace: boolean;
  /**
   * The texts since the last position that the drawing gives. If they are centred or right-aligned, they are aligned as a
   * whole.
   */
  line: TextDisplay[];
}

/** Makes a text display for each run of an SVG text, and adds it to the container. */
export function parseSVGTextElement<C extends Container>(
  element: SVGTextElement,
  container: C,
  reader: SvgTextReader,
): C {
  const run = { pen: { x: 0, y: 0 }, endsWithSpace: false, line: [] };
  readElement([{ element, start: 0 }], container, reader, run);
  return container;
}

/** Returns how many signs the innermost element has. */
function readElement(levels: Level[], container: Container, reader: SvgTextReader, run: Run): number {
  const { element, start } = levels[0]!;
  const style = reader.readStyle(element);
  let count = 0;
  for (const node of element.childNodes) {
    if (node instanceof SVGTSpanElement || node instanceof SVGAElement) {
      count += readElement([{ element: node, start: count }, ...levels], container, reader, run);
      continue;
    }
    if (node instanceof SVGTextPathElement) {
      addSignsOnPath(node, container, reader);
      count += node.getNumberOfChars();
      continue;
    }
    if (node.nodeType !== Node.TEXT_NODE) continue;
    const isFirst = count === 0 && start === 0;
    const text = trimRun(node, isFirst || run.endsWithSpace, levels);
    for (const part of text ? splitAtPlaces(text, count, levels) : []) {
      const { x, y } = resolveTextNodeLayoutAttrs(run.pen, count, levels);
      const display = new TextDisplay({ text: part, style, x, y });
      reader.finish(display, element);
      const { advWidth = 0, fontScale = 1 } = display.metrics ?? {};
      display.y += dropOf(element, display.fontData?.fontInfo) * fontScale;
      // Includes the space after the last sign.
      const width = (advWidth + spacesOf(display.style).glyphSpace) * fontScale;
      if (isPlaced(count, levels)) run.line = [];
      const growth = run.line.length > 0 ? x + width - run.pen.x : width;
      run.line.push(display);
      const { align } = run.line[0]!.style;
      for (const placed of run.line) {
        if (align === 'center') placed.x -= growth / 2;
        if (align === 'right') placed.x -= growth;
      }
      run.pen = { x: display.x + width, y };
      run.endsWithSpace = part.endsWith(' ');
      count += part.length;
      container.addChild(display);
    }
  }
  return count;
}

/** Makes a text of each sign on a path, at the place that the browser computes. */
function addSignsOnPath(path: SVGTextPathElement, container: Container, reader: SvgTextReader): void {
  const runs = document.createTreeWalker(path, NodeFilter.SHOW_TEXT);
  const count = path.getNumberOfChars();
  let at = 0;
  let isAfterSpace = true;
  while (runs.nextNode()) {
    const element = runs.currentNode.parentElement!;
    const style = { ...reader.readStyle(element), align: 'left' as const };
    const text = collapseSpaces(runs.currentNode, isAfterSpace);
    isAfterSpace = text ? text.endsWith(' ') : isAfterSpace;
    // The browser gives a letter and its vowel signs one common place.
    for (const sign of splitLetters(text)) {
      const index = at;
      at += sign.length;
      // Signs beyond the end of the path are invisible.
      if (sign === ' ' || index >= count || path.getExtentOfChar(index).width === 0) continue;
      const { x, y } = path.getStartPositionOfChar(index);
      const display = new TextDisplay({ text: sign, style, x, y });
      reader.finish(display, element);
      display.angle = path.getRotationOfChar(index);
      container.addChild(display);
    }
  }
}

/** How far a text stands below its position, if that isn't meant for its baseline. */
const DROPS: Readonly<Record<string, (font: FontInfo) => number>> = {
  middle: ({ xHeight }) => xHeight / 2,
  central: ({ ascent, descent }) => (ascent + descent) / 2,
  mathematical: ({ ascent }) => ascent / 2,
  hanging: ({ ascent }) => 0.8 * ascent,
  'text-before-edge': ({ ascent }) => ascent,
  'text-after-edge': ({ descent }) => descent,
  ideographic: ({ descent }) => descent,
  sub: ({ ascent, descent }) => (ascent - descent) / 2,
  super: ({ ascent, descent }) => (descent - ascent) / 2,
};

function dropOf(element: Element, font?: FontInfo): number {
  const { alignmentBaseline, baselineShift, dominantBaseline } = getComputedStyle(element);
  const drop = DROPS[baselineShift] ?? DROPS[alignmentBaseline] ?? DROPS[dominantBaseline];
  return (font && drop?.(font)) ?? 0;
}

/** Some editors tell that all spaces count. Their users often move words apart with spaces. */
const keepsSpaces = ({ parentElement }: Node) =>
  /^(?:pre|pre-wrap|break-spaces)$/.test(getComputedStyle(parentElement!).whiteSpace);

function collapseSpaces(node: Node, isAfterSpace: boolean): string {
  const text = node.textContent ?? '';
  if (keepsSpaces(node)) return text.replace(/[\t\r\n]/g, ' ');
  const collapsed = text.replace(/[ \t\r\n]+/g, ' ');
  return isAfterSpace ? collapsed.trimStart() : collapsed;
}

function trimRun(node: ChildNode, isAfterSpace: boolean, levels: Level[]): string {
  const text = collapseSpaces(node, isAfterSpace);
  const isLast =
    levels.length <= 2 && !node.nextSibling && (levels.length === 1 || !levels[0]!.element.nextSibling);
  return isLast && !keepsSpaces(node) ? text.trimEnd() : text;
}

/** The coordinate from the innermost element that has one for this sign. */
function coordinateAt(
  name: 'x' | 'y' | 'dx' | 'dy',
  index: number,
  levels: readonly Level[],
): number | undefined {
  let at = index;
  for (const { element, start } of levels) {
    try {
      const list = element instanceof SVGAElement ? undefined : element[name].baseVal;
      if (list && list.numberOfItems > at) return list.getItem(at).value;
    } catch (error) {
      log.warn('The place of a text could not be read:', name, error);
    }
    at += start;
  }
  return undefined;
}

const isPlaced = (index: number, levels: readonly Level[]): boolean =>
  (coordinateAt('x', index, levels) ?? coordinateAt('y', index, levels)) !== undefined;

/** Files that were converted from PDF give a position for each letter. The text is split only between words. */
function splitAtPlaces(text: string, start: number, levels: readonly Level[]): string[] {
  const parts: string[] = [];
  let at = start;
  for (const word of text.match(/[^ ]* |[^ ]+/g) ?? []) {
    if (parts.length === 0 || isPlaced(at, levels)) parts.push(word);
    else parts[parts.length - 1] += word;
    at += word.length;
  }
  return parts;
}

/** The position at which a run begins. */
export function resolveTextNodeLayoutAttrs(pen: Point, index: number, levels: readonly Level[]): Point {
  return {
    x: (coordinateAt('x', index, levels) ?? pen.x) + (coordinateAt('dx', index, levels) ?? 0),
    y: (coordinateAt('y', index, levels) ?? pen.y) + (coordinateAt('dy', index, levels) ?? 0),
  };
}
