/*
 * Loads small drawings in a real browser and checks the displays that come out of them: their
 * number, place, paint, strokes, texts and pixels. A test writes SVG markup, parseSvg turns it
 * into a document, loadSvg builds a tree of displays from it, and leavesOf lists the leaves in the
 * order they are drawn. Most tests go through open, which adds the outer element; those about the
 * size or attributes of that element, or about a refused drawing, call loadSvg themselves. Spies
 * on canvas, console and font functions are shared by the whole page, so they are set inside a
 * test and undone after it.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import '../../displays/all-displays';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { fittedSize } from '../../displays/bitmap/canvas-fit';
import { imageToDataURL } from '../../displays/bitmap/image-conversion';
import { createCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import type { PathDisplay } from '../../displays/path-display';
import { limitCanvases } from '../../testing/canvas-memory';
import { fontHooks } from '../../text/font-hooks';
import { mmToPT } from '../../text/units';
import { loadSvg, type SvgLoaderOptions } from './load-svg';
import { parseSvg } from './outside-uses';
import { leavesOf } from './svg-scene';

// The spy option keeps the real functions at work but lets a test replace a single answer, as the
// one about a mask too large for the phone does with fittedSize.
vi.mock('../../displays/bitmap/canvas-fit', { spy: true });
// Without a host, the canvas's font functions only log that they are missing.
beforeEach(() => vi.spyOn(fontHooks, 'fuzzyMatchFontByCssStyle').mockReturnValue(null));
// Some tests replace methods on the prototypes of canvas classes. Left in place, these would
// change the drawings of every later test in the page.
afterEach(() => vi.restoreAllMocks());

/**
 * Wraps the content in a view box of 100 by 100 without a width or height, so one unit counts as
 * one millimetre and percentages are easy to reckon. A drawing that loadSvg refuses has a null
 * result, which leavesOf isn't prepared for here; tests that expect a refusal can't use this
 * function.
 */
async function open(content: string, options?: Partial<SvgLoaderOptions>) {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" xmlns:vyx="x" viewBox="0 0 100 100">${content}</svg>`;
  const { result, lossFonts } = await loadSvg({ source: parseSvg(svg), ...options });
  return { displays: leavesOf(result!), root: result!, lossFonts };
}

/**
 * Looks at the first leaf only, so the shape in question has to be the first one in the content
 * that yields a display.
 */
const styleOf = async (content: string, options?: Partial<SvgLoaderOptions>) =>
  (await open(content, options)).displays[0]!.displayStyle!;

/**
 * Spans x from 10 to 110 and y from 0 to 50. The gradient "page" runs over just this width, which
 * turns its ends into the plain fractions 0 and 1 of the box.
 */
const BOX = 'd="M10 0h100v50h-100z"';

// Widths are in millimetres of the drawing and come out in points, after the scales of the shape
// and its groups: 1 * 3 * 2 gives 6 mm. A non-scaling stroke skips these scales. A width in
// data-stroke-width skips the conversion too and stays 1 under a scale of 3. The limit of 1000
// applies to the converted value.
test.each([
  ['as written', '<path stroke-width="2" d="M0 0h9v9"/>', mmToPT(2)],
  [
    'scaled by all around it',
    '<g transform="scale(2)"><path transform="rotate(90) scale(3)" stroke-width="1" d="M0 0h9v9"/></g>',
    mmToPT(6),
  ],
  [
    'non-scaling',
    '<path transform="scale(3)" vector-effect="non-scaling-stroke" stroke-width="1" d="M0 0h9v9"/>',
    mmToPT(1),
  ],
  [
    'of the canvas itself',
    '<path transform="scale(3)" data-stroke-width="1" data-stroke-alignment="1" d="M0 0h9v9"/>',
    1,
  ],
  ['never wider than 1000', '<path stroke-width="900" d="M0 0h9v9"/>', 1000],
])('the width of a stroke: %s', async (_name, content, width) => {
  expect((await styleOf(content)).stroke!.width).toBeCloseTo(width);
});

// Each case lists the left and right end of the dashes on a line from x 10 to 40. With a
// pathLength of 6 on 30 units, "2 1" means 10 and 5. Round dots of width 2 at 10, 23 and 36 become
// dashes from 22 to 24 and from 35 to 37, while the first is cut at the start of the line, giving
// 10 to 11. Dots that overlap merge into one line, and a shape with a visible fill isn't cut.
test.each([
  [
    'line',
    '<line x1="10" x2="40" y1="5" y2="5" stroke-dasharray="10 5"/>',
    [
      [10, 20],
      [25, 35],
    ],
  ],
  [
    'line with a fill, which nobody sees',
    '<line x1="10" x2="40" y1="5" y2="5" fill="black" stroke-dasharray="10 5"/>',
    [
      [10, 20],
      [25, 35],
    ],
  ],
  [
    'moved and scaled',
    '<g transform="translate(10) scale(2)"><path d="M0 5h15" stroke-dasharray="5 2.5"/></g>',
    [
      [10, 20],
      [25, 35],
    ],
  ],
  [
    'with a length of its own',
    '<path d="M10 5h30" pathLength="6" stroke-dasharray="2 1"/>',
    [
      [10, 20],
      [25, 35],
    ],
  ],
  [
    'dots',
    '<path d="M10 5h30" stroke-dasharray="0 13" stroke-width="2" stroke-linecap="round"/>',
    [
      [10, 11],
      [22, 24],
      [35, 37],
    ],
  ],
  [
    'dashes with dots that have no caps',
    '<path d="M10 5h30" stroke-dasharray="10 2 0 3"/>',
    [
      [10, 20],
      [25, 35],
    ],
  ],
  [
    'dots that touch',
    '<path d="M10 5h30" stroke-dasharray="0 1" stroke-width="2" stroke-linecap="round"/>',
    [[10, 40]],
  ],
  ['solid', '<path d="M10 5h30" stroke-dasharray="0 1"/>', [[10, 40]]],
  ['without gaps', '<path d="M10 5h30" stroke-dasharray="5 0"/>', [[10, 40]]],
  ['filled', '<path d="M10 5h30v9" fill="red" stroke-dasharray="10 5"/>', [[10, 40]]],
])('a fold is cut in dashes, as it is drawn: %s', async (_name, content, dashes) => {
  // The small rect is the first display, so the line under test is the second. It also holds the
  // corner of the drawing at 0, 0. Fill and stroke come from the group, which a case may override,
  // as "filled" does.
  const { displays, root } = await open(
    `<rect width="1" height="1"/><g fill="none" stroke="red">${content}</g>`,
  );
  // The path has one list of points for each dash, given in the coordinates of the drawing.
  const path = (displays[1] as PathDisplay).getRealPoints(root);
  // Takes the smallest and the largest x of a dash, so the direction in which its points run
  // doesn't matter.
  const ends = path.map((dash) =>
    [Math.min, Math.max].map((end) => Math.round(end(...dash.map(({ x }) => x)))),
  );
  // The number of dashes counts as well: a dash too many, or two that should have merged, fails
  // here.
  expect(ends).toEqual(dashes);
});

/** Where the shapes lie, in whole units. */
async function boxesOf(content: string): Promise<number[][]> {
  // The square at the origin gives the drawing a shape even where the content leaves none, and
  // keeps its corner at 0, 0 unless the content reaches beyond. It is the first display and is
  // dropped from the answer by slice(1).
  const { displays, root } = await open(`<path id="corner" d="M0 0h1v1h-1z"/>${content}`);
  return displays.slice(1).map((display) => {
    // The bounds include the shift that moves the drawing to its corner. Taking both corners back
    // through the root gives the numbers as the markup has them, even for a shape at y -5.
    const { minX, minY, maxX, maxY } = (display as PathDisplay).getRealBounds(undefined);
    const from = root.toLocal({ x: minX, y: minY });
    const to = root.toLocal({ x: maxX, y: maxY });
    return [from.x, from.y, to.x - from.x, to.y - from.y].map(Math.round);
  });
}

/**
 * What the cases below cut with. "left" keeps x below 50, "round" a circle from 30 to 70, "share"
 * the left half of the shape's own box, and "both" a circle that is itself cut by "left". Of the
 * masks, "light" keeps the right half, as black hides the left one, "beside" keeps what is outside
 * the circle, and "solid" goes by opacity, so its black path keeps the left half.
 */
const CLIPS = `<clipPath id="left"><rect width="50" height="100"/></clipPath>
  <clipPath id="round"><circle cx="50" cy="50" r="20"/></clipPath>
  <clipPath id="share" clipPathUnits="objectBoundingBox"><path d="M0 0h.5v1h-.5z"/></clipPath>
  <clipPath id="all"><path d="M0 0h100v100h-100z"/></clipPath>
  <clipPath id="slope"><path d="M100 0v100L70 0z"/></clipPath>
  <clipPath id="both" clip-path="url(#left)"><circle cx="50" cy="50" r="20"/></clipPath>
  <clipPath id="letters"><text>A</text></clipPath>
  <mask id="light"><path d="M0 0h100v100h-100z" fill="#fff"/><path d="M0 0h50v100h-50z"/></mask>
  <mask id="filtered"><g filter="url(#white)"><path d="M0 0h50v100h-50z" fill-opacity=".5"/></g></mask>
  <mask id="own" fill="#fff"><circle cx="50" cy="50" r="20"/></mask>
  <mask id="beside" fill="#fff"><path d="M0 0h100v100h-100z"/><circle cx="50" cy="50" r="20" fill="#000"/></mask>
  <mask id="solid" style="mask-type:alpha"><path d="M0 0h50v100h-50z"/></mask>`;
/**
 * Twice as wide as high, so that filling a square frame with "slice" has to cut off its sides: in
 * a frame of 30 by 30 it is drawn 60 wide, and 15 go on either side.
 */
const PHOTO = imageToDataURL(createCanvas({ width: 60, height: 30 }).canvas);

// Boxes are x, y, width and height of what is left. A rect from 20 to 80 under "left" ends at 50
// and is 30 wide. The edge of "slope" falls from 70, 0 to 100, 100, so at x 85 it has reached y
// 50, the height of "half a frame". The copy at x 20 takes its clip path along, which then ends at
// 70. Clip paths that refer to each other must come to an end and still apply both areas and the
// mask.
test.each([
  ['an area', '<rect x="20" y="10" width="60" height="30" clip-path="url(#left)"/>', [20, 10, 30, 30]],
  [
    'by its group',
    '<g clip-path="url(#left)"><rect x="10" y="5" width="30" height="15" transform="scale(2)"/></g>',
    [20, 10, 30, 30],
  ],
  [
    'twice',
    '<g clip-path="url(#left)"><rect width="100" height="100" clip-path="url(#round)"/></g>',
    [30, 30, 20, 40],
  ],
  ['a line', '<path d="M10 20h80v60" fill="none" stroke="red" clip-path="url(#left)"/>', [10, 20, 40, 0]],
  [
    'a line that would be filled',
    '<line x1="10" y1="20" x2="90" y2="20" stroke="red" clip-path="url(#left)"/>',
    [10, 20, 40, 0],
  ],
  ['a straight path', '<path d="M10 20H90" stroke="red" clip-path="url(#left)"/>', [10, 20, 40, 0]],
  ['straight lines', '<path d="M10 20H90M20 10V30" stroke="red" clip-path="url(#left)"/>', [10, 10, 40, 20]],
  ['by its own size', '<circle cx="50" cy="50" r="40" clip-path="url(#share)"/>', [10, 10, 40, 80]],
  [
    'a photo that fills its frame',
    `<image href="${PHOTO}" x="20" y="10" width="30" height="30" preserveAspectRatio="xMidYMid slice"/>`,
    [20, 10, 30, 30],
  ],
  [
    'a photo',
    `<image href="${PHOTO}" x="20" y="10" width="60" height="30" clip-path="url(#left)"/>`,
    [20, 10, 30, 30],
  ],
  ['all of it', '<rect x="20" y="10" width="60" height="30" clip-path="url(#all)"/>', [20, 10, 60, 30]],
  ['half a frame', '<path d="M70 0h15v100h-15z" clip-path="url(#slope)"/>', [70, 0, 15, 50]],
  ['nothing', '<rect x="60" y="10" width="30" height="30" clip-path="url(#left)"/>', undefined],
  [
    'what its own clip path leaves',
    '<rect width="100" height="100" clip-path="url(#both)"/>',
    [30, 30, 20, 40],
  ],
  [
    'what clip paths leave that refer to each other',
    `<clipPath id="one" clip-path="url(#two)" mask="url(#own)"><path d="M0 0h50v100h-50z"/></clipPath>
    <clipPath id="two" clip-path="url(#one)" mask="url(#own)"><path d="M0 0h100v100h-100z"/></clipPath>
    <rect width="100" height="100" clip-path="url(#one)"/>`,
    [30, 30, 20, 40],
  ],
  ['all, as letters are no area', '<rect width="60" height="30" clip-path="url(#letters)"/>', [0, 0, 60, 30]],
  [
    'of a copy that is moved',
    '<defs><path id="a" d="M0 0h100v50h-100z"/></defs><use href="#a" x="20" clip-path="url(#left)"/>',
    [20, 0, 50, 50],
  ],
  [
    'by a copy among the definitions',
    `<defs><path id="half" d="M0 0h50v100h-50z"/><clipPath id="copied"><use href="#half"/></clipPath></defs>
    <rect x="20" y="10" width="60" height="30" clip-path="url(#copied)"/>`,
    [20, 10, 30, 30],
  ],
  [
    'what is light in a mask',
    '<rect x="20" y="10" width="60" height="30" mask="url(#light)"/>',
    [50, 10, 30, 30],
  ],
  [
    'what a mask has light above what is dark',
    `<mask id="again" fill="white"><path d="M0 0h99v99H0z"/><path fill="black" d="M0 0h99v60H0z"/>
    <path fill="black" d="M0 50h99v49H0z"/><path d="M20 10h9v9h-9z"/><path d="M29 10h9v9h-9z"/></mask>
    <rect width="99" height="99" mask="url(#again)"/>`,
    [20, 10, 18, 9],
  ],
  ['what a mask covers', '<rect x="20" y="10" width="60" height="30" mask="url(#solid)"/>', [20, 10, 30, 30]],
  [
    'what a mask covers whose filter makes it white',
    '<rect x="20" y="10" width="60" height="30" mask="url(#filtered)"/>',
    [20, 10, 30, 30],
  ],
  [
    'a line that its mask makes one inside of a shape',
    '<circle cx="50" cy="50" r="20" fill="none" stroke="red" mask="url(#own)"/>',
    [30, 30, 40, 40],
  ],
  [
    'a shape whose stroke the canvas has put outside',
    '<circle cx="50" cy="50" r="20" data-stroke-width="1" data-stroke-alignment="1" mask="url(#beside)"/>',
    [30, 30, 40, 40],
  ],
  [
    'what a copy covers that a mask holds in another size',
    `<symbol id="sign" viewBox="0 0 10 10"><path d="M0 0h10v10h-10z"/></symbol>
    <mask id="sized" fill="#fff"><use href="#sign" x="20" y="10" width="30" height="30"/></mask>
    <rect width="100" height="100" mask="url(#sized)"/>`,
    [20, 10, 30, 30],
  ],
  [
    'the frame of a drawing within',
    '<svg x="20" y="10" width="30" height="30"><rect width="60" height="60"/></svg>',
    [20, 10, 30, 30],
  ],
])('only what a clip path leaves is there: %s', async (_name, content, box) => {
  // Without a box, the shape has to be gone altogether rather than be there with an empty outline.
  // With one, cutting mustn't leave a second shape.
  expect(await boxesOf(`${CLIPS}${content}`)).toEqual(box ? [box] : []);
});

// Geometry may come from attributes, style sheets or the style attribute, and the browser's rules
// decide between them. In "steps without a transform" the scale makes the square 30 by 20, the
// turn by 90 degrees makes it 20 by 30 and puts it left of the origin, and the move by 20, 10
// leaves it at 0, 10. In "a copy with units" 20% of the view box is 20, and an inch is 96 units.
test.each([
  [
    'a style sheet',
    '<style>rect { y: 10px; width: 60px }</style><rect x="20" height="30"/>',
    [20, 10, 60, 30],
  ],
  ['its own style', '<circle style="cx: 50px; cy: 50px; r: 20px"/>', [30, 30, 40, 40]],
  ['the path of a style', `<path style='d: path("M20 10h30v30z")'/>`, [20, 10, 30, 30]],
  [
    'steps without a transform',
    '<path d="M0 0h10v10h-10z" style="translate: 20px 10px; rotate: 90deg; scale: 3 2"/>',
    [0, 10, 20, 30],
  ],
  [
    'a copy with units',
    '<defs><rect id="a" width="60" height="30"/></defs><use href="#a" x="20%" y="1in"/>',
    [20, 96, 60, 30],
  ],
  [
    'dots',
    `<g stroke="red" stroke-linecap="round"><path d="M20 10${'h0m0 0'.repeat(99)}h0" stroke-width="9"/></g>`,
    [20, 10, 0, 0],
  ],
  [
    'dots that name their place twice',
    '<g stroke="red" stroke-linecap="round"><path d="M20,10L20,10M50 40H50M30-5V-5Z"/></g>',
    [20, -5, 30, 45],
  ],
  [
    'lines to the edge, which are no dots',
    '<g stroke="red" stroke-linecap="round"><path d="M20 10H0M20 30L0 0M20 30V0"/></g>',
    [0, 0, 20, 30],
  ],
])('a shape lies where it is said to by %s', async (_name, content, box) => {
  expect(await boxesOf(content)).toEqual([box]);
});

test('a clip path that many elements share is computed once', async () => {
  // The spy still calls the real function. It has to be in place before the drawing is opened, as
  // the styles are read during the load.
  const read = vi.spyOn(globalThis, 'getComputedStyle');
  const clip = '<clipPath id="shared"><path id="part" d="M0 0H9V9"/><path d="M20 20H9V9"/></clipPath>';
  const { displays } = await open(clip + '<rect clip-path="url(#shared)" width="30" height="30"/>'.repeat(9));
  expect(displays).toHaveLength(9);
  // One part of the clip path stands for the whole. Reading it for each of the nine rects would
  // give nine calls.
  expect(read.mock.calls.filter(([{ id }]) => id === 'part')).toHaveLength(1);
});

test('opacities multiply, also those of colours and of an even mask', async () => {
  // The mask is half opaque throughout, so it can be turned into an opacity. The fill has .5 from
  // the mask, .5 from the path and .5 from its colour, which makes .125; the stroke lacks the last
  // one and has .25.
  const content = `${CLIPS}<g mask="url(#filtered)"><path ${BOX} opacity=".5" fill="rgba(255,0,0,.5)" stroke="blue"/></g>`;
  expect(await styleOf(content)).toMatchObject({
    fill: { visible: true, color: 0xff0000, alpha: 0.125 },
    stroke: { visible: true, color: 0x0000ff, alpha: 0.25 },
  });
});

/**
 * "round" takes its stop and its units from "page". Its radius is therefore the default half of
 * the view box, 50 units, or .5 of the 100 units that the box is wide. The pattern is empty, so a
 * paint that names it has to fall back on its second colour.
 */
const GRADIENTS = `<linearGradient id="page" gradientUnits="userSpaceOnUse" x1="10" y1="0" x2="110" y2="0"><stop stop-color="red"/></linearGradient>
  <radialGradient id="round" href="#page" gradientTransform="scale(1 .5)"/><pattern id="p"/>`;

// An address outside of the drawing gives the fallback colour too. White in display-p3 is white in
// sRGB as well, so it is a wide-gamut colour whose result is exact.
test.each([
  [
    'url(#page) red',
    {
      paintType: 'gradient',
      color: 0xff0000,
      gradient: { type: 'linear', cx: 0.5, cy: 0, length: 1, angle: 0 },
    },
  ],
  [
    'url(#round)',
    { paintType: 'gradient', gradient: { type: 'radial', r: 0.5, stops: [{ color: 0xff0000 }] } },
  ],
  ['url(#p) red', { paintType: 'color', color: 0xff0000 }],
  ['url(https://else.where/#a) red', { paintType: 'color', color: 0xff0000 }],
  ['color(display-p3 1 1 1 / .25)', { visible: true, color: 0xffffff, alpha: 0.25 }],
])('the paint %s', async (paint, fill) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect((await styleOf(`${GRADIENTS}<path ${BOX} fill="${paint}"/>`)).fill).toMatchObject(fill);
});

// The first copy has its fill from the use element and the second from a class on the group around
// the place of the copy, not around the original. The third has none and is black. The symbol's
// view box of 10 shown at 40 makes its path four times as large.
test('copies take the style of their place, and symbols their size', async () => {
  const { displays } = await open(`<style>.late { fill: lime }</style>
    <defs><path id="a" d="M0 0h10v10z"/></defs>
    <symbol id="s" viewBox="0 0 10 10"><path d="M0 0h10v10z"/></symbol>
    <use href="#a" fill="red" x="5"/><g class="late"><use href="#a"/></g><use href="#s" y="20" width="40" height="40"/>`);
  expect(displays.map(({ displayStyle }) => displayStyle!.fill!.color)).toEqual([0xff0000, 0x00ff00, 0]);
  const { x, y, width } = displays[2]!.getBounds();
  expect([x, y, width]).toEqual([0, 20, 40]);
});

// The radius that isn't given follows the other one, so both cases with an attribute and the one
// with a style measure 20 by 20.
test.each(['rx="10"', 'ry="10"', 'style="rx: 10px"'])(
  'an ellipse with %s alone is a circle',
  async (radius) => {
    const { width, height } = (await open(`<ellipse ${radius}/>`)).displays[0]!.getBounds();
    expect([width, height]).toEqual([20, 20]);
  },
);

// The radius is 20% of the view box's 100. Reckoned from the rect's own width of 50 it would be
// 10.
test.each(['<rect rx="20%"', '<style>rect { rx: 20% }</style><rect'])(
  'rounded corners in percent are those of the whole drawing: %s',
  async (rect) => {
    const { displays, root } = await open(`${rect} width="50" height="60"/>`);
    expect(displays[0]!.toJSON(root)).toMatchObject({ radius: 20 });
  },
);

test('the drawing begins at the corner; what shows nothing is not there', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Only the small path at 50, 60 shows: visibility can be switched on again inside a hidden
  // group, whereas display none and an opacity of 0 hold for everything within.
  const { displays, root } =
    await open(`<g display="none"><path ${BOX}/></g><g visibility="hidden"><path ${BOX}/>
    <path visibility="visible" d="M50 60h10v10z"/></g><rect width="50" height="0" stroke="red"/><ellipse rx="50" ry="0" stroke="red"/><path d=""/><path fill="none" ${BOX}/><path fill="transparent" ${BOX}/><path fill-opacity="0" ${BOX}/>
    <rect width="24" height="24" opacity="0"/><g opacity="0"><path stroke="red" ${BOX}/></g>`);
  // Leaves that aren't valid may still be in the list, so the count is taken of valid ones.
  const valid = displays.filter((display) => display.isVaild());
  expect(valid).toHaveLength(1);
  // The root is moved by the corner of what shows. A hidden shape that still counted would begin
  // at x 10, y 0 and change this.
  expect([root.x, root.y]).toEqual([-50, -60]);
});

test('the layer is that of the stroke, else of the fill, and nothing is filled', async () => {
  const { displays } = await open(`<path ${BOX} fill="red" stroke="blue"/><path ${BOX} fill="red"/>`);
  const layers = ({ layerColor, isFill }: Display) => [layerColor, isFill];
  expect(displays.map(layers)).toEqual([
    ['#0000ff', false],
    ['#ff0000', false],
  ]);
  // With parseColor off, no layer is derived from the paint.
  const [plain] = (await open(`<path ${BOX}/>`, { parseColor: false })).displays;
  expect(plain!.layerTag).toBeUndefined();
});

/**
 * A new context fills in opaque black, so each pixel starts with an alpha of 255, which the tests
 * on opacity reckon from.
 */
function blackPicture(width: number, height: number): string {
  const { canvas, context } = createCanvas({ width, height });
  context.fillRect(0, 0, width, height);
  return imageToDataURL(canvas);
}

// The picture of 20 by 10 keeps its proportions in a box of 40 by 40, where it is 20 high and
// centred at y 10. With "none" it is stretched to the full height. A fill of "none" doesn't hide a
// picture.
test('pictures fill their box as the drawing says; broken ones are gone', async () => {
  const href = blackPicture(20, 10);
  const box = 'width="40" height="40"';
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { displays } =
    await open(`<image ${box} href="${href}"/><image ${box} preserveAspectRatio="none" fill="none" href="${href}"/>
    <image ${box} href="data:image/png;base64,AAAA"/>`);
  expect(displays.map((display) => display.isVaild())).toEqual([true, true]);
  const boxes = displays.map((display) => display.getBounds().rectangle);
  expect(boxes).toMatchObject([
    { y: 10, width: 40, height: 20 },
    { y: 0, width: 40, height: 40 },
  ]);
  expect(displays[0]!.displayStyle!.stroke!.visible).toBe(false);
});

test('a drawing is read without its namespace, as the code of web pages has it', async () => {
  const source = parseSvg(
    '<svg viewBox="0 0 9 9"><g fill="red"><path d="M0 0h5v5z"/></g><circle r="2"/></svg>',
  );
  const { result } = await loadSvg({ source });
  expect(leavesOf(result!)).toMatchObject([{ type: 'PATH' }, { type: 'CIRCLE' }]);
});

// Removing the type leaves an address that begins with "data:;base64,". The expected one has the
// right type again, which can then only come from the picture's own data.
test.each(['png', 'jpeg'])('a %s picture of which the drawing names no type is shown', async (type) => {
  const { canvas } = createCanvas({ width: 20, height: 10 });
  const address = canvas.toDataURL(`image/${type}`);
  const { displays } = await open(`<image href="${address.replace(`image/${type}`, '')}"/>`);
  expect(displays).toMatchObject([{ type: 'BITMAP', originBase64: address, isPictureMissing: false }]);
});

test('a photo that fills a shape lies there, cut by its outline, and the shape has no paint left', async () => {
  const pattern = (attributes: string, content: string) => `<defs>
    <pattern id="photo" ${attributes}><use href="#file" transform="${content}"/></pattern>
    <image id="file" width="60" height="30" href="${PHOTO}"/></defs>`;
  // In shares of the circle's box, the photo of 60 by 30 measures 1.2 by 1.2. It covers the box of
  // 40 by 40 and is cut to it.
  const share = pattern('patternContentUnits="objectBoundingBox" width="1" height="1"', 'scale(.02 .04)');
  const circle = '<circle cx="50" cy="50" r="20" fill="url(#photo)"/>';
  const { displays } = await open(`<path id="corner" d="M0 0h1v1h-1z"/>${share}${circle}`);
  // The shape may remain as a display, but without paint it isn't valid and the photo is alone.
  expect(displays.slice(1).filter((display) => display.isVaild())).toMatchObject([{ type: 'BITMAP' }]);
  expect(await boxesOf(share + circle)).toContainEqual([30, 30, 40, 40]);

  // Two patterns that aren't taken for a photo: one whose tile is a tenth of the shape and
  // repeats, and one with twenty more elements beside the picture.
  const tiled = pattern('width=".1" height=".1"', 'scale(.02)');
  const crowded = share.replace('</pattern>', `${'<g/>'.repeat(20)}</pattern>`);
  for (const other of [tiled, crowded]) {
    const { displays: left } = await open(other + circle);
    expect(left.some(({ type }) => type === 'BITMAP')).toBe(false);
  }
});

test('a picture shows through as the drawing says', async () => {
  // The picture is encoded here, before toDataURL is replaced below. Otherwise the one failing
  // answer would be used up by the test's own picture and not by the loader.
  const image = `<image width="40" height="40" opacity=".5" href="${blackPicture(20, 10)}"/>`;
  // The device can't store it as large as it is.
  vi.spyOn(HTMLCanvasElement.prototype, 'toDataURL').mockReturnValueOnce('data:,');
  const filled = `<pattern id="photo" width="1" height="1">${image}</pattern>
    <rect width="40" height="40" fill="url(#photo)" fill-opacity=".5"/>`;
  const { displays } = await open(`${image}<g opacity=".5">${image}</g><g opacity="0">${image}</g>${filled}`);
  const pictures = displays.filter(({ type }) => type === 'BITMAP') as BitmapDisplay[];
  // Looks at the alpha of the first pixel. Half of 255 is 128 when rounded, and a second half from
  // the group or the fill-opacity makes 64. The picture in the group with opacity 0 yields no
  // display, so there are three values and not four.
  expect(pictures.map(({ originTextureData }) => originTextureData.data[3])).toEqual([128, 64, 64]);
  expect(pictures[0]!.getBounds().rectangle).toMatchObject({ width: 40, height: 20 });
});

// Both pictures keep the left half of the photo. The first is white beside black. The second is
// black beside nothing, so its halves differ in opacity alone.
test.each([
  ['grey levels', 'black', '', 'width="40" height="20"'],
  [
    'opacity',
    'transparent',
    'maskContentUnits="objectBoundingBox"',
    'width="1" height="1" preserveAspectRatio="none"',
  ],
])('a picture in a mask cuts a photo out, by its %s', async (_name, ground, units, size) => {
  const { canvas, context } = createCanvas({ width: 2, height: 1 });
  context.fillStyle = ground;
  context.fillRect(0, 0, 2, 1);
  context.fillStyle = ground === 'black' ? 'white' : 'black';
  context.fillRect(0, 0, 1, 1);
  const light = `<image ${size} href="${imageToDataURL(canvas)}"/>`;
  // Scaled by two, the photo is 40 wide like the mask, whose halves meet at 20, between columns 9
  // and 10 of the photo's pixels.
  const photo = `<image width="20" height="10" transform="scale(2)" href="${blackPicture(20, 10)}"/>`;
  const { displays } = await open(
    `<mask id="light" ${units}><g>${light}</g></mask><g mask="url(#light)">${photo}</g>`,
  );
  const { data } = (displays[0] as BitmapDisplay).originTextureData;
  // Four bytes make a pixel and the fourth is its alpha. Column 2 of the first row lies in the
  // half that is kept, column 17 in the other.
  expect([data[4 * 2 + 3], data[4 * 17 + 3]]).toEqual([255, 0]);
});

test('a photo is cut out by a picture that the phone has no canvas for', async () => {
  const { canvas, context } = createCanvas({ width: 400, height: 320 });
  context.fillRect(0, 0, 400, 320);
  context.fillStyle = 'white';
  context.fillRect(0, 0, 200, 320);
  const light = `<mask id="light"><image width="50" height="40" href="${imageToDataURL(canvas)}"/></mask>`;
  // Half the mask picture's size each way, standing for the largest canvas this phone can draw on.
  const most = { width: 200, height: 160 };
  vi.mocked(fittedSize).mockReturnValueOnce(most);
  // The real method is taken before the spy replaces it; looked up later, it would be the
  // replacement calling itself.
  const { drawImage } = CanvasRenderingContext2D.prototype;
  vi.spyOn(CanvasRenderingContext2D.prototype, 'drawImage').mockImplementation(function (
    this: CanvasRenderingContext2D,
    ...given: unknown[]
  ) {
    // On a canvas that is too wide, drawing does nothing and raises no error. A loader that used
    // the full size would get an empty mask and fail the check of the pixels.
    if (this.canvas.width <= most.width) drawImage.apply(this, given as never);
  } as never);
  const photo = `<image width="50" height="40" mask="url(#light)" href="${blackPicture(50, 40)}"/>`;
  const { displays } = await open(light + photo);
  const { data } = (displays[0] as BitmapDisplay).originTextureData;
  expect([data[4 * 5 + 3], data[4 * 45 + 3]]).toEqual([255, 0]);
});

test.each([
  ['is half transparent', 'opacity=".5"', 0],
  ['a picture cuts out', 'mask="url(#light)"', 20 * 10],
])(
  'a photo that %s is refused, and not brought in blank, on a phone without canvas memory',
  async (_name, look, memory) => {
    const light = `<mask id="light"><image width="20" height="10" href="${blackPicture(20, 10)}"/></mask>`;
    const photo = `<image width="20" height="10" ${look} href="${blackPicture(20, 10)}"/>`;
    const source = parseSvg(`<svg xmlns="http://www.w3.org/2000/svg">${light}${photo}</svg>`);
    // The limit comes after the pictures are made, as making them takes canvases too.
    limitCanvases(memory);
    // A null result lets the caller tell the user; a blank photo would look like a successful
    // load.
    expect((await loadSvg({ source })).result).toBeNull();
  },
);

// The lengths with units fix the scale: 50mm has to stay 50, and 96 plain units are an inch, or
// 25.4 mm.
test('without a view box, the units of its shapes say how large a drawing is', async () => {
  const shapes = '<rect width="50mm" height="2cm"/><path d="M0 0h96"/>';
  const source = parseSvg(
    `<svg xmlns="http://www.w3.org/2000/svg" width="170mm" height="130mm">${shapes}</svg>`,
  );
  const sizes = leavesOf((await loadSvg({ source })).result!).map((display) => display.getBounds().width);
  expect(sizes).toEqual([expect.closeTo(50), expect.closeTo(25.4)]);
});

test.each(['transform="rotate(90)matrix(-1,0,0,1,0,0)"', 'style="transform: rotate(90deg) scaleX(-1)"'])(
  'a drawing that is turned and mirrored as a whole comes in as it shows: %s',
  async (transform) => {
    // A view box of 24 at 48mm makes a unit 2 mm. Mirroring and turning take a point x, y to -y,
    // -x, so the first rect of 20 by 2 becomes 2 by 20 units, or 4 by 40 mm. The drawing is then
    // moved so that its corner is at 0, 0, which also evens out the different centres of an
    // attribute and a style transform.
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" width="48mm" ${transform}>`;
    const source = parseSvg(`${svg}<rect width="20" height="2"/><rect width="1" height="4"/></svg>`);
    const boxes = leavesOf((await loadSvg({ source })).result!).map((display) => display.getBounds());
    expect(boxes.map(({ x, y, width, height }) => [x, y, width, height].map(Math.round))).toEqual([
      [4, 0, 4, 40],
      [0, 38, 8, 2],
    ]);
  },
);

test('each sign of a text along a path stands on it, as far as the path reaches', async () => {
  const path = '<path id="corner" d="M0 0h1v1h-1z"/><defs><path id="line" d="M20 10v25"/></defs>';
  const text = '<textPath href="#line">H<tspan fill="red">E</tspan>LLO, AND SO ON</textPath>';
  const { displays } = await open(`${path}<text font-size="16">${text}</text>`);
  // The first display is the corner shape. The line is 25 long and leads downwards, so at a size
  // of 16 only a few signs find room and the rest of the text is dropped.
  const [, first, second, ...others] = displays;
  expect(others.length).toBeLessThan(3);
  expect(first).toMatchObject({ text: 'H', x: 20, y: 10, angle: 90 });
  expect(second).toMatchObject({ text: 'E', x: 20, displayStyle: { fill: { color: 0xff0000 } } });
  expect(second!.y).toBeGreaterThan(15);
});

test('texts beside their clip path are not there', async () => {
  const { displays } = await open(
    `${CLIPS}<g clip-path="url(#left)"><text y="40">A</text><text x="60" y="40">B</text></g>`,
  );
  expect(displays).toMatchObject([{ text: 'A' }]);
});

test('a text whose font the host lacks lies where it was drawn: it is measured in the default font', async () => {
  // Measuring gives nothing until a font has been preloaded, so the test passes only if the loader
  // preloads the default font before it measures.
  let isLoaded = false;
  vi.spyOn(fontHooks, 'preloadFontAndGlyphs').mockImplementation(() => (isLoaded = true));
  // Kept before the spy is set, so that the replacement can hand over to the real function.
  const { measureText } = fontHooks;
  vi.spyOn(fontHooks, 'measureText').mockImplementation((request) =>
    isLoaded ? measureText(request) : null,
  );
  const { displays } = await open(
    '<rect width="1" height="1"/><text x="50" y="40" text-anchor="end">H</text>',
  );
  // The text is anchored at its end, so its width decides where it begins. Without a measured
  // width it would reach beyond x 50.
  expect(displays[1]!.getBounds().right).toBeLessThanOrEqual(50);
});

// The browser of the tests, like Android's, reports no font size below 8 px.
test('small texts keep their size', async () => {
  // The second size is 40% of 5, so 2. Both are below 8, where the reported font size can't be
  // relied on.
  const { displays } = await open('<text y="40" font-size="5">H<tspan font-size="40%">E</tspan></text>');
  const sizes = displays.map(
    (display) => (display as unknown as { style: { fontSize: number } }).style.fontSize,
  );
  expect(sizes).toEqual([expect.closeTo(mmToPT(5)), expect.closeTo(mmToPT(2))]);
});

test('a dark page leaves a drawing its colours', async () => {
  // Sets the preference of the browser itself through its debugging protocol, as a page can't
  // change the media query from within.
  const prefer = (value: string) =>
    cdp().send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
  document.body.style.cssText = 'color: white; color-scheme: dark;';
  await prefer('dark');
  // Neither the emulated preference nor the style of the body is a mock, so restoreAllMocks leaves
  // them. An empty value ends the emulation.
  onTestFinished(async () => {
    document.body.removeAttribute('style');
    await prefer('');
  });
  const { displays } =
    await open(`<style>@media (prefers-color-scheme: dark) { .logo { stroke: white } }</style>
    <path ${BOX} stroke="currentColor"/><path ${BOX} stroke="CanvasText"/><path ${BOX} stroke="black" class="logo"/>
    <g style="color-scheme: light dark"><path ${BOX} style="stroke: light-dark(black, white)"/></g>`);
  // Each path reaches the page's dark scheme by another way: the inherited colour, a system
  // colour, a media query and light-dark(). Black for all four means that none of them got
  // through.
  expect(displays.map(({ displayStyle }) => displayStyle!.stroke!.color)).toEqual([0, 0, 0, 0]);
});

test('texts keep their place, size and alignment, and the fonts they ask for are named', async () => {
  const { displays, lossFonts } = await open(
    '<text x="50" y="40" font-family="\'Some Font\', serif" font-size="16" text-anchor="middle">Hi</text>',
  );
  // The font hook finds no match, so the family is reported as lost, with its fallback but without
  // the quotes of the markup.
  expect(lossFonts).toEqual(new Set(['Some Font, serif']));
  expect(displays[0]).toMatchObject({ type: 'TEXT', text: 'Hi', style: { align: 'center' } });
  expect((displays[0] as unknown as { style: { fontSize: number } }).style.fontSize).toBeCloseTo(mmToPT(16));
});

// Each case gives the attributes, the side of the square in units and the side expected in
// millimetres. Real lengths set the scale: 283.46 units at 10cm come out as 100. Pixels and
// percentages don't, so a view box of 200 stays 200 even at a width of 400.
test.each([
  ['width="100mm" height="100mm" viewBox="0 0 377.95 377.95"', 377.95, 100],
  ['width="10cm" height="10cm" viewBox="-5 -5 283.46 283.46"', 283.46, 100],
  ['width="3.937in" height="3.937in" viewBox="0 0 3937 3937"', 3937, 100],
  ['width="283.46pt" height="283.46pt" viewBox="0 0 283.46 283.46"', 283.46, 100],
  ['width="100mm" height="100mm" viewBox="0 0 100 100"', 100, 100],
  ['width="100mm" viewBox="0 0 200 200"', 200, 100],
  // Nobody has said how long a pixel is, so it is a millimetre.
  ['width="400" height="400px" viewBox="0 0 200 200"', 200, 200],
  ['width="100%" height="100%" viewBox="0 0 200 200"', 200, 200],
  // Drawings that were converted from other formats look like this.
  ['width="50mm" height="50mm"', 200, 200],
])('a drawing is as large as it says: %s', async (attributes, side, size) => {
  // The stroke is a hundredth of the side, so it has to shrink by the same factor: 3.7795 units on
  // a side of 377.95 become 1 mm.
  const square = `<g><path stroke="red" stroke-width="${side / 100}" d="M0 0h${side}v${side}h-${side}z"/></g>`;
  const source = parseSvg(`<svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${square}</svg>`);
  const { result } = await loadSvg({ source });
  const { x, y, width, height } = result!.getBounds();
  const [display] = leavesOf(result!);
  for (const [value, wanted] of [
    [x, 0],
    [y, 0],
    [width, size],
    [height, size],
  ])
    expect(value).toBeCloseTo(wanted!, 1);
  // Checks the stroke apart from the bounds, which follow the outline and would not reveal a width
  // left unscaled.
  expect(display!.displayStyle!.stroke!.width).toBeCloseTo(mmToPT(size / 100), 1);
});
