/*
 * Checks how SVG text elements are split into separate text displays, and where each of these is
 * placed. Each test writes a drawing into the page, which replaces the one before, and hands its
 * text elements to the parser with two callbacks: one supplies the style for an element, the other
 * is told of finished runs. The children of the returned container are then compared in reading
 * order.
 */
import { Container } from 'pixi.js';
import { expect, test } from 'vitest';
import { parseSVGTextElement } from './svg-text';
import type { TextDisplay } from './text-display';

test('each run of an SVG text stands where the drawing puts it', () => {
  document.body.innerHTML = `<svg xmlns="http://www.w3.org/2000/svg"><text x="10" y="20">
      HE <tspan dy="5">L</tspan>
      <tspan x="40 50" font-size="36">O<tspan>H</tspan></tspan> </text></svg>`;
  const finished: string[] = [];
  const { children } = parseSVGTextElement(document.querySelector('text')!, new Container(), {
    readStyle: (element) => ({ align: 'left', fontSize: Number(element.getAttribute('font-size') ?? 72) }),
    finish: (_text, element) => finished.push(element.nodeName),
  });
  const texts = children as TextDisplay[];
  // The line break and indent before HE vanish, but the space between the two tspans is a run of
  // its own. The one after the last tspan yields none.
  expect(texts.map(({ text }) => text)).toEqual(['HE ', 'L', ' ', 'O', 'H']);
  // The second 'text' belongs to that lone space, whose parent is the text element itself.
  expect(finished).toEqual(['text', 'tspan', 'text', 'tspan', 'tspan']);
  const [first, second, , fourth, fifth] = texts;
  expect(first!.position).toMatchObject({ x: 10, y: 20 });
  expect(second!.x).toBeCloseTo(10 + first!.metrics!.advWidth);
  expect(second!.y).toBe(25);
  // H has no x of its own: it takes 50, the second value in the list of the tspan around it.
  expect([fourth!.x, fifth!.x, fourth!.style.fontSize]).toEqual([40, 50, 36]);
});

test('links in a text are part of it, and each word can have a place of its own', () => {
  document.body.innerHTML = `<svg xmlns="http://www.w3.org/2000/svg"><text y="20">H<a href="#">E</a></text>
    <text y="20" x="10 15 20 90">HE LLO</text></svg>`;
  const texts = [...document.querySelectorAll('text')].flatMap((element) => {
    const reader = { readStyle: () => ({ align: 'left' as const, fontSize: 72 }), finish: () => {} };
    return parseSVGTextElement(element, new Container(), reader).children as TextDisplay[];
  });
  // Only the value at a word's first character counts. H, E, the space and L have 10, 15, 20 and
  // 90, so 15 and 20 change nothing.
  expect(texts.map(({ text, x }) => [text, Math.round(x)])).toEqual([
    ['H', 0],
    ['E', Math.round(texts[0]!.metrics!.advWidth)],
    ['HE ', 10],
    ['LLO', 90],
  ]);
});

test('several spaces are one, unless the drawing keeps them', () => {
  document.body.innerHTML = `<svg xmlns="http://www.w3.org/2000/svg"><text> HE   L </text>
    <text xml:space="preserve"> HE   L </text></svg>`;
  const reader = { readStyle: () => ({}), finish: () => {} };
  const texts = [...document.querySelectorAll('text')].flatMap(
    (element) => parseSVGTextElement(element, new Container(), reader).children as TextDisplay[],
  );
  expect(texts.map(({ text }) => text)).toEqual(['HE L', ' HE   L ']);
});

test.each([
  ['middle', 0.5],
  ['end', 1],
])('the runs of a line that is anchored at its %s lie side by side', (_, part) => {
  document.body.innerHTML =
    '<svg xmlns="http://www.w3.org/2000/svg"><text x="50" y="20">HE<tspan>LLO</tspan></text></svg>';
  const { children } = parseSVGTextElement(document.querySelector('text')!, new Container(), {
    readStyle: () => ({ align: part === 1 ? 'right' : 'center', fontSize: 72 }),
    finish: () => {},
  });
  const [first, second] = children as TextDisplay[];
  const widthOf = ({ metrics }: TextDisplay) => metrics!.advWidth * metrics!.fontScale;
  expect(second!.x).toBeCloseTo(first!.x + widthOf(first!));
  // With widths of 60 and 40, the line would start at 50 - 0.5 * 100 = 0 for the middle, and at
  // -50 for the end.
  expect(first!.x).toBeCloseTo(50 - part * (widthOf(first!) + widthOf(second!)));
});

test('a text that is placed by its middle stands lower than one that is placed by its baseline', () => {
  document.body.innerHTML = `<svg xmlns="http://www.w3.org/2000/svg"><text x="0" y="20">H</text>
    <text x="0" y="20" dominant-baseline="central">H<tspan>E</tspan></text>
    <text x="0" y="20" alignment-baseline="central">H</text>
    <text x="0" y="20" baseline-shift="super">H</text></svg>`;
  // Four elements give five texts, as the tspan in the second is a run of its own. It must inherit
  // the shift.
  const [foot, middle, next, aligned, raised] = [...document.querySelectorAll('text')].flatMap((element) => {
    const reader = { readStyle: () => ({ fontSize: 72 }), finish: () => {} };
    return parseSVGTextElement(element, new Container(), reader).children as TextDisplay[];
  });
  const { ascent, descent } = middle!.fontData!.fontInfo;
  // The descent counts as negative below the baseline: 50 and -14 would lower the text by 18, and
  // raise the superscript by 32.
  const lower = expect.closeTo(20 + (ascent + descent) / 2);
  expect([foot!.y, middle!.y, next!.y, aligned!.y]).toEqual([20, lower, lower, lower]);
  expect(raised!.y).toBeCloseTo(20 - (ascent - descent) / 2);
});
