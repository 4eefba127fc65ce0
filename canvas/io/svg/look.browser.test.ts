/*
 * Checks that drawings look the same on the canvas as in the browser, by measuring the difference
 * between pictures of both. Files from icon packages run through one table test, on import and as
 * a design that is shown, saved and printed. Handwritten drawings cover what those may lack:
 * saving and reopening, coordinates far from the origin, and a turn about a named point.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { KCanvas } from '../../index';
import { parseSvg } from './outside-uses';
import { compareDesign, compareLook, differenceOf, pictureOfSvg } from './testing/compare-look';

/** Drawings of several editors: shapes, strokes, groups, copies, style sheets and gradients. */
const files = import.meta.glob<string>(
  [
    '/node_modules/devicon/icons/{angular,babel,cloudflareworkers,firebase,grafana,moodle}/*-original.svg',
    '/node_modules/devicon/icons/{docker,jekyll,laravel,oauth,powershell,socketio}/*-plain.svg',
    '/node_modules/flag-icons/flags/4x3/{cg,gb-wls,kn,mt,uy,zm}.svg',
    '/node_modules/@phosphor-icons/core/assets/{duotone/shield-checkered-duotone,thin/escalator-up-thin}.svg',
  ],
  { query: '?raw', import: 'default', eager: true, exhaustive: true },
);

/**
 * The limit for a difference. Some checks use a multiple of it, so changing it also moves those.
 */
const SMALL = 0.02;

// A file that is renamed in its package drops out of the glob without an error, and its test with
// it. The patterns name 12 folders and 8 single files.
test('there are at least 18 drawings to compare', () =>
  expect(Object.keys(files).length).toBeGreaterThanOrEqual(18));

test.each(Object.entries(files))('%s looks as in the browser', async (_path, text) => {
  const { difference, shown } = await compareLook(text);
  // Otherwise an empty canvas would pass the test.
  expect(shown).toBeGreaterThan(2 * SMALL);
  expect(difference).toBeLessThan(SMALL);
  const { shown: onCanvas, saved, printed } = await compareDesign(text);
  // The message lists all three values, as the maximum alone wouldn't tell which way of output
  // differs.
  expect(Math.max(onCanvas, saved, printed), `${[onCanvas, saved, printed]}`).toBeLessThan(SMALL);
});

/**
 * Both squares of the path run in the same direction, so the inner one is a hole only if `evenodd`
 * survives. The gradients cover box units, user space and a stroke.
 */
const DRAWING = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">
  <defs>
    <linearGradient id="a" x1="0" y1="0" x2="1" y2="1"><stop stop-color="red"/><stop offset="1" stop-color="blue" stop-opacity=".5"/></linearGradient>
    <radialGradient id="b" gradientUnits="userSpaceOnUse" cx="70" cy="25" r="20" gradientTransform="rotate(20 70 25) scale(1 .8)"><stop stop-color="#fff"/><stop offset="1" stop-color="#070"/></radialGradient>
  </defs>
  <rect x="2" y="2" width="40" height="20" rx="4" fill="url(#a)" stroke="#333" stroke-width="2"/>
  <ellipse cx="70" cy="25" rx="25" ry="15" fill="url(#b)" transform="rotate(10 70 25)"/>
  <g transform="translate(10 50) scale(2)" opacity=".6"><circle cx="10" cy="10" r="8" fill="#f80" stroke="#000"/></g>
  <path d="M50 50h40v40h-40zM60 60h20v20h-20z" fill-rule="evenodd" fill="#06c"/>
  <path d="M5 95L40 92" stroke="url(#a)" stroke-width="4" fill="none" stroke-linecap="round"/>
</svg>`;

test('a drawing that is opened, saved and opened again looks the same, here and in the browser', async () => {
  const canvas = new KCanvas({ viewportConfig: { worldWidth: 200, worldHeight: 200 } });
  // `svgPaintAttrs` writes gradients and opacities only for print. Other view types get just the
  // layer colour.
  canvas.updateDisplayConfig({ viewType: 'print' });
  // The canvas is emptied first, or the second export would hold both drawings. The fixed frame
  // gives both exports the same scale.
  const reopen = async (text: string) => {
    canvas.removeElements('all');
    await canvas.loadResToViewport('svg', { source: parseSvg(text) });
    return canvas.exportSVG({ frame: { box: { x: 0, y: 0, width: 100, height: 100 } } }).data;
  };
  const first = await reopen(DRAWING);
  const second = await reopen(first);
  canvas.destroy();
  const [original, once, twice] = await Promise.all(
    [DRAWING, first, second].map((text) => pictureOfSvg(text)),
  );
  // What was opened lies in the corner, where the drawing begins 2 to the right and below.
  const moved = await pictureOfSvg(DRAWING.replace('0 0 100 100', '2 2 100 100'));
  expect(differenceOf(once!, moved)).toBeLessThan(SMALL);
  // The shift to the corner has already happened in the first round, so the second may change
  // almost nothing.
  expect(differenceOf(twice!, once!)).toBeLessThan(SMALL / 4);
  // Proves that the measure notices a shift by 2. Otherwise the comparison with `moved` would say
  // little.
  expect(differenceOf(original!, once!)).toBeGreaterThan(SMALL);
  expect((await compareLook(first)).difference).toBeLessThan(SMALL);
});

test('a drawing whose coordinates are far from its origin looks the same as one at the origin', async () => {
  // The translation cancels `far`, so each value should give the same picture. At 1e8, 32-bit
  // floats are 8 apart, too coarse for this shape.
  const map = (far: number) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">
    <path transform="translate(${-far} ${-far})" d="M${far + 10} ${far + 10}h70l-30 70zm25 10v20h20z" fill-rule="evenodd"/></svg>`;
  const { ours } = await compareLook(map(1e8));
  // Compared with the browser's picture at the origin, so that its own rounding at 1e8 doesn't
  // matter.
  expect(differenceOf(ours, await pictureOfSvg(map(0)))).toBeLessThan(SMALL);
});

test('a shape turns about the point that its drawing names, also in WebKit, whose styles lack attributes', async () => {
  // Kept before the spy is set, as the replacement would otherwise call itself.
  const read = getComputedStyle;
  // Hides the transform and passes on everything else. Methods are bound to the real style, as
  // they refuse to run on a proxy.
  const tell = (style: CSSStyleDeclaration, name: keyof CSSStyleDeclaration) => {
    const value = name === 'transform' ? 'none' : style[name];
    return typeof value === 'function' ? value.bind(style) : value;
  };
  const styles = vi.spyOn(globalThis, 'getComputedStyle');
  styles.mockImplementation((element) => new Proxy(read(element), { get: tell as never }));
  onTestFinished(() => styles.mockRestore());
  // The named point is the rectangle's middle, so it ends up at 30 to 50 across and 20 to 80 down.
  // Turned about the origin, it would lie left of the view.
  const { difference } = await compareLook(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">
    <rect x="10" y="40" width="60" height="20" transform="rotate(90)" transform-origin="40 50"/></svg>`);
  expect(difference).toBeLessThan(SMALL);
});
