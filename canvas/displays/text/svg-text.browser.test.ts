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
  expect(texts.map(({ text }) => text)).toEqual(['HE ', 'L', ' ', 'O', 'H']);
  expect(finished).toEqual(['text', 'tspan', 'text', 'tspan', 'tspan']);
  const [first, second, , fourth, fifth] = texts;
  expect(first!.position).toMatchObject({ x: 10, y: 20 });
  expect(second!.x).toBeCloseTo(10 + first!.metrics!.advWidth);
  expect(second!.y).toBe(25);
  expect([fourth!.x, fifth!.x, fourth!.style.fontSize]).toEqual([40, 50, 36]);
});
