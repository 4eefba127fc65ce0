import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import type { Point } from '../../geometry/types';
import type { FontInfo } from '../../text/font-data';
import { spacesOf } from '../../text/placement';
import type { TextStyle } from '../../text/text-style';
import { TextDisplay } from './text-display';

const log = createTaggedLogger('[text]');

/** What the import of a drawing knows of its elements. */
export interface SvgTextReader {
  /** Font, size, spacing and alignment. */
  readStyle(element: Element): Partial<TextStyle>;
  /** Gives the text the colour, the layer and the paints of its element. */
  finish(text: TextDisplay, element: Element): void;
}

type PlacedElement = SVGTextElement | SVGTSpanElement;

/** An element around a run of text, and how many signs of its parent come before it. */
interface Level {
  element: PlacedElement;
  start: number;
}

interface Run {
  pen: Point;
  endsWithSpace: boolean;
  /** What was written since the last place that the drawing names: centred or flush right, it lies there as a whole. */
  line: TextDisplay[];
}

/** Makes a text display for each run of an SVG text, and adds them to the container. */
export function parseSVGTextElement<C extends Container>(
  element: SVGTextElement,
  container: C,
  reader: SvgTextReader,
): C {
  const run = { pen: { x: 0, y: 0 }, endsWithSpace: false, line: [] };
  readElement([{ element, start: 0 }], container, reader, run);
  return container;
}

/** Answers how many signs the innermost element holds. */
function readElement(levels: Level[], container: Container, reader: SvgTextReader, run: Run): number {
  const { element, start } = levels[0]!;
  const style = reader.readStyle(element);
  let count = 0;
  for (const node of element.childNodes) {
    if (isTSpan(node)) {
      count += readElement([{ element: node, start: count }, ...levels], container, reader, run);
      continue;
    }
    if (node.nodeType !== Node.TEXT_NODE) continue;
    const isFirst = count === 0 && start === 0;
    const text = trimRun(node, isFirst || run.endsWithSpace, levels);
    if (!text) continue;
    const { x, y } = resolveTextNodeLayoutAttrs(run.pen, count, levels);
    const display = new TextDisplay({ text, style, x, y });
    reader.finish(display, element);
    const { advWidth = 0, fontScale = 1 } = display.metrics ?? {};
    display.y += dropOf(element, display.fontData?.fontInfo) * fontScale;
    // The space behind its last sign, too.
    const width = (advWidth + spacesOf(display.style).glyphSpace) * fontScale;
    if (isPlaced(count, levels)) run.line = [];
    const growth = run.line.length > 0 ? x + width - run.pen.x : width;
    run.line.push(display);
    const { align } = run.line[0]!.style;
    for (const part of run.line) {
      if (align === 'center') part.x -= growth / 2;
      if (align === 'right') part.x -= growth;
    }
    run.pen = { x: display.x + width, y };
    run.endsWithSpace = text.endsWith(' ');
    count += text.length;
    container.addChild(display);
  }
  return count;
}

/** How far below its place a text stands that is not put there by its foot. */
const DROPS: Readonly<Record<string, (font: FontInfo) => number>> = {
  middle: ({ xHeight }) => xHeight / 2,
  central: ({ ascent, descent }) => (ascent + descent) / 2,
  mathematical: ({ ascent }) => ascent / 2,
  hanging: ({ ascent }) => 0.8 * ascent,
  'text-before-edge': ({ ascent }) => ascent,
  'text-after-edge': ({ descent }) => descent,
  ideographic: ({ descent }) => descent,
};

function dropOf(element: Element, font?: FontInfo): number {
  const { alignmentBaseline, dominantBaseline } = getComputedStyle(element);
  const drop = DROPS[alignmentBaseline] ?? DROPS[dominantBaseline];
  return (font && drop?.(font)) ?? 0;
}

const isTSpan = (node: ChildNode): node is SVGTSpanElement => node.nodeName.toLowerCase() === 'tspan';

function trimRun(node: ChildNode, isAfterSpace: boolean, levels: Level[]): string {
  const text = (node.textContent ?? '').replace(/[ \t\r\n]+/g, ' ');
  const isLast =
    levels.length <= 2 && !node.nextSibling && (levels.length === 1 || !levels[0]!.element.nextSibling);
  const started = isAfterSpace ? text.trimStart() : text;
  return isLast ? started.trimEnd() : started;
}

/** That of the innermost element that has one for this sign. */
function coordinateAt(
  name: 'x' | 'y' | 'dx' | 'dy',
  index: number,
  levels: readonly Level[],
): number | undefined {
  let at = index;
  for (const { element, start } of levels) {
    try {
      const list = element[name].baseVal;
      if (list.numberOfItems > at) return list.getItem(at).value;
    } catch (error) {
      log.warn('The place of a text could not be read:', name, error);
    }
    at += start;
  }
  return undefined;
}

const isPlaced = (index: number, levels: readonly Level[]): boolean =>
  (coordinateAt('x', index, levels) ?? coordinateAt('y', index, levels)) !== undefined;

/** Where a run begins. */
export function resolveTextNodeLayoutAttrs(pen: Point, index: number, levels: readonly Level[]): Point {
  return {
    x: (coordinateAt('x', index, levels) ?? pen.x) + (coordinateAt('dx', index, levels) ?? 0),
    y: (coordinateAt('y', index, levels) ?? pen.y) + (coordinateAt('dy', index, levels) ?? 0),
  };
}
