const BOX = ['x', 'y', 'width', 'height'];
const GEOMETRY: Readonly<Record<string, readonly string[]>> = {
  rect: [...BOX, 'rx', 'ry'],
  image: BOX,
  circle: ['cx', 'cy', 'r'],
  ellipse: ['cx', 'cy', 'rx', 'ry'],
  path: ['d'],
};

/** Completes the attributes of an element, as its display reads nothing else. */
export function completeGeometry(element: Element, style: CSSStyleDeclaration): void {
  adoptCssGeometry(element, style);
  if (element instanceof SVGEllipseElement) completeRadii(element);
  if (style.stroke !== 'none' && style.strokeLinecap !== 'butt') lengthenDots(element, style);
}

/** The place and size of a shape may also come from style sheets. */
function adoptCssGeometry(element: Element, style: CSSStyleDeclaration): void {
  for (const name of GEOMETRY[element.localName] ?? []) {
    if (element.hasAttribute(name)) continue;
    const value = style.getPropertyValue(name);
    if (!/^(?:|0px|auto|none)$/.test(value))
      element.setAttribute(name, value.replace(/^path\("(.*)"\)$/, '$1'));
  }
}

/** If only one radius is given, it counts for both. */
function completeRadii(ellipse: SVGEllipseElement): void {
  const { rx, ry } = ellipse;
  if (!ellipse.hasAttribute('ry')) ry.baseVal.value = rx.baseVal.value;
  else if (!ellipse.hasAttribute('rx')) rx.baseVal.value = ry.baseVal.value;
}

const NUMBER = String.raw`[-+]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][-+]?\d+)?`;
const GAP = String.raw`(?:[\s,]+|(?=[-+.]))`;
/** Commands without any length. Absolute ones, in capitals, are left out: "H0" draws a line to the drawing's edge. */
const NOWHERE = String.raw`(?:[hv]\s*0|l\s*0[\s,]+0|[zZ])`;
/** The contour ends here, closed or not. */
const END = String.raw`(?:\s*[zZ])?(?=\s*(?:[mM]|$))`;
/** Parts of a path without any length. */
const DOTS = new RegExp(String.raw`([mM]\s*${NUMBER}${GAP}${NUMBER})\s*${NOWHERE}${END}`, 'g');
/** The same, but written with the position given twice. */
const REPEATED = new RegExp(
  String.raw`(M\s*(${NUMBER})${GAP}(${NUMBER}))\s*(?:L\s*\2${GAP}\3|H\s*\2|V\s*\3)${END}`,
  'g',
);

/**
 * Lines without length are drawn as dots if their ends are round or square. A laser couldn't follow them, so they get a tiny
 * length.
 */
function lengthenDots(element: Element, { strokeWidth }: CSSStyleDeclaration): void {
  const length = Number.parseFloat(strokeWidth) / 100;
  if (element instanceof SVGPathElement) {
    const data = element.getAttribute('d') ?? '';
    // Returns to the starting point, as the next command may be relative to it.
    const dot = `$1h${length}m${-length} 0`;
    const drawn = data.replace(DOTS, dot).replace(REPEATED, dot);
    if (drawn !== data) element.setAttribute('d', drawn);
  } else if (element instanceof SVGLineElement) {
    const [x1, y1, x2, y2] = [element.x1, element.y1, element.x2, element.y2].map(
      ({ baseVal }) => baseVal.value,
    );
    if (x1 === x2 && y1 === y2) element.x2.baseVal.value = x2! + length;
  }
}
