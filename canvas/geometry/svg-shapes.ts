/*
 * Scans SVG text from one "<" to the next and yields a path, matrix and paint for each shape
 * element it meets. A stack of frames carries the matrix and paint that groups hand down: an
 * opening tag pushes a frame, its closing tag pops it. Shapes read the top frame but push none.
 * Attributes become path text through a table keyed by tag name, and transform lists become one
 * matrix.
 */
import { FillRule } from './fill-rule';
import { IDENTITY, matrixOf, multiplyMatrices, rotation, scaling, translation } from './matrix';
import { degToRad } from './points';
import type { Matrix } from './types';

/** A shape of an SVG document: its own path, and the matrix that places it. */
export interface SvgShape {
  dPath: string;
  matrix: Matrix;
  /** As it is written in the document. */
  color?: string;
  isFilled: boolean;
  fillRule: FillRule;
}

interface Paint {
  stroke?: string;
  fill?: string;
  'fill-rule'?: string;
}

interface Frame extends Paint {
  matrix: Matrix;
}

type Attributes = Record<string, string>;

/**
 * Sticky, so it matches only at `lastIndex`, which has to be set before each tag. It also matches
 * empty text, so `exec` doesn't return null here.
 */
const TAG_NAME = /\/?[\w:-]*/y;
const ATTRIBUTE = /\s*([\w:-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/y;

/** The shapes in drawing order. Works for texts of any length, and without a DOM. */
export function* readSvgShapes(svg: string): Generator<SvgShape> {
  const frames: Frame[] = [{ matrix: IDENTITY }];
  for (let at = svg.indexOf('<'); at >= 0; at = svg.indexOf('<', at)) {
    if (svg.startsWith('<!--', at)) {
      at = svg.indexOf('-->', at);
      if (at < 0) return;
      continue;
    }
    TAG_NAME.lastIndex = at + 1;
    const name = TAG_NAME.exec(svg)![0];
    at = TAG_NAME.lastIndex;
    if (name === '/g' || name === '/svg') {
      // The root frame stays even if there are surplus closing tags, so there is always an outer
      // frame to inherit from.
      if (frames.length > 1) frames.pop();
      continue;
    }
    // Looks at own keys only, or a tag named "constructor" would pass for a shape.
    const isShape = Object.hasOwn(SHAPES, name);
    if (!isShape && name !== 'g' && name !== 'svg') continue;

    const attributes: Attributes = {};
    ATTRIBUTE.lastIndex = at;
    for (let found = ATTRIBUTE.exec(svg); found; found = ATTRIBUTE.exec(svg)) {
      attributes[found[1]!] = found[2] ?? found[3]!;
      // Kept here because a failed match resets `lastIndex` to 0. The search for the next tag then
      // starts behind the quoted values.
      at = ATTRIBUTE.lastIndex;
    }
    const frame = innerFrame(frames.at(-1)!, attributes);
    if (isShape) {
      const { matrix, stroke = 'none', fill = 'black' } = frame;
      const isFilled = fill !== 'none';
      // An outlined shape is described by its stroke: fill "none" with stroke "red" gives "red"
      // and `isFilled` false.
      const color = isFilled ? fill : stroke;
      const fillRule = frame['fill-rule'] === FillRule.EVENODD ? FillRule.EVENODD : FillRule.NONZERO;
      const dPath = SHAPES[name]!(attributes);
      yield { dPath, matrix, isFilled, fillRule, ...(color !== 'none' && { color }) };
    } else if (!/^\s*\//.test(svg.slice(at, at + 8))) {
      // A self-closing group has no closing tag that would pop its frame, so it isn't pushed.
      frames.push(frame);
    }
  }
}

function innerFrame(outer: Frame, attributes: Attributes): Frame {
  const style: Paint = Object.fromEntries(
    (attributes.style ?? '').split(';').map((rule) => rule.split(':').map((part) => part.trim())),
  );
  // A style rule wins over the attribute of the same name, and both win over the inherited value.
  return {
    matrix: attributes.transform
      ? multiplyMatrices(outer.matrix, parseSvgTransform(attributes.transform))
      : outer.matrix,
    stroke: style.stroke ?? attributes.stroke ?? outer.stroke,
    fill: style.fill ?? attributes.fill ?? outer.fill,
    'fill-rule': style['fill-rule'] ?? attributes['fill-rule'] ?? outer['fill-rule'],
  };
}

/**
 * Reads the leading number, so "12px" gives 12. Missing or unreadable text gives 0.
 */
const number = (text = '0') => Number.parseFloat(text) || 0;

/** The path of each kind of shape. */
const SHAPES: Record<string, (attributes: Attributes) => string> = {
  path: ({ d = '' }) => d,
  line: ({ x1 = 0, y1 = 0, x2 = 0, y2 = 0 }) => `M${x1},${y1}L${x2},${y2}`,
  // Further pairs after an M count as lines, so the points need no L.
  polyline: ({ points = '' }) => (points.trim() ? `M${points}` : ''),
  polygon: ({ points = '' }) => (points.trim() ? `M${points}Z` : ''),
  rect: ({ x, y, width, height }) =>
    `M${number(x)},${number(y)}h${number(width)}v${number(height)}h${-number(width)}Z`,
  circle: ({ cx, cy, r }) => ellipse(number(cx), number(cy), number(r), number(r)),
  ellipse: ({ cx, cy, rx, ry }) => ellipse(number(cx), number(cy), number(rx), number(ry)),
};

function ellipse(cx: number, cy: number, rx: number, ry: number): string {
  // Two half turns, as an arc that ends where it starts draws nothing.
  return `M${cx - rx},${cy}a${rx},${ry} 0 1 0 ${2 * rx},0a${rx},${ry} 0 1 0 ${-2 * rx},0Z`;
}

/** The matrix of a `transform` attribute. Its last step is applied first. */
export function parseSvgTransform(text: string): Matrix {
  const steps: Matrix[] = [];
  for (const [, name, list] of text.matchAll(/(\w+)\s*\(([^)]*)\)/g)) {
    const values = list!.split(/[\s,]+/).flatMap((value) => (value ? [Number(value)] : []));
    // The names fit `matrix`; other functions take their arguments in the same order. A single
    // scale value has to serve both axes, as the default 0 would flatten the shape.
    const [a = 0, b = 0, c = 0, d = 0, tx = 0, ty = 0] = values;
    if (name === 'matrix') steps.push({ a, b, c, d, tx, ty });
    else if (name === 'translate') steps.push(translation(a, b));
    else if (name === 'scale') steps.push(scaling(a, values.length > 1 ? b : a));
    else if (name === 'rotate')
      steps.push(matrixOf(translation(-b, -c), rotation(degToRad(a)), translation(b, c)));
    else if (name === 'skewX') steps.push({ ...IDENTITY, c: Math.tan(degToRad(a)) });
    else if (name === 'skewY') steps.push({ ...IDENTITY, b: Math.tan(degToRad(a)) });
  }
  // "translate(10) scale(2)" takes x = 1 to 2, then to 12.
  return matrixOf(...steps.reverse());
}
