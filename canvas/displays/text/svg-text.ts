import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import type { Point } from '../../geometry/types';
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
}

/** Makes a text display for each run of an SVG text, and adds them to the container. */
export function parseSVGTextElement<C extends Container>(
  element: SVGTextElement,
  container: C,
  reader: SvgTextReader,
): C {
  readElement([{ element, start: 0 }], container, reader, { pen: { x: 0, y: 0 }, endsWithSpace: false });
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
    const width = advWidth * fontScale;
    if (display.style.align === 'center') display.x -= width / 2;
    if (display.style.align === 'right') display.x -= width;
    run.pen = { x: display.x + width, y: display.y };
    run.endsWithSpace = text.endsWith(' ');
    count += text.length;
    container.addChild(display);
  }
  return count;
}

const isTSpan = (node: ChildNode): node is SVGTSpanElement => node.nodeName.toLowerCase() === 'tspan';

function trimRun(node: ChildNode, isAfterSpace: boolean, levels: Level[]): string {
  const text = (node.textContent ?? '').replace(/[ \t\r\n]+/g, ' ');
  const isLast =
    levels.length <= 2 && !node.nextSibling && (levels.length === 1 || !levels[0]!.element.nextSibling);
  const started = isAfterSpace ? text.trimStart() : text;
  return isLast ? started.trimEnd() : started;
}

/** Where a run begins: each coordinate comes from the innermost element that has one for this sign. */
export function resolveTextNodeLayoutAttrs(pen: Point, index: number, levels: readonly Level[]): Point {
  const coordinate = (name: 'x' | 'y' | 'dx' | 'dy'): number | undefined => {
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
  };
  return {
    x: (coordinate('x') ?? pen.x) + (coordinate('dx') ?? 0),
    y: (coordinate('y') ?? pen.y) + (coordinate('dy') ?? 0),
  };
}
