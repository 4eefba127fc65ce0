/*
 * Runs whole designs through `GeneratorDataParser` on a phone in memory and checks what reaches
 * the manifest, the job folder and the kit. `cut`, `fill` and `photo` describe elements; `prepare`
 * parses and saves them, and `manifestOf` also runs the setup and reads the manifest back. The
 * order matters: parsing fills the parser, `saveElements` makes the records and queues the files,
 * and `setup` writes them, calls the kit and leaves the manifest. Tests that need a failure, a
 * stop or a mask therefore stop after `prepare` and change the platform before they call `setup`.
 */
import { expect, test } from 'vitest';
import { completeDeviceData } from '../project-context';
import { createDesign, type DesignItem, FakePlatform } from './fake-platform';
import { GeneratorDataParser } from './generator-data-parser';
import type { CanvasElement, MaskInfo, ModeSettings } from './types';

/**
 * In the manifest these become a power of 500, in tenths of a percent, and a speed of 600 mm/min.
 */
const laser = { power: 50, speed: 10, repeat: 1, processingLightSource: 'blue' };

const cut = (id: string, element = {}, params = {}): DesignItem => ({
  element: { id, ...element },
  processingType: 'VECTOR_CUTTING',
  params: { ...laser, ...params },
});

/**
 * The mark alone doesn't make a line open: a path that ends within 0.1 mm of its start still
 * counts as a piece with an area.
 */
const open = (path: string) => ({ path, isClosePath: false });

const fill = (id: string, element = {}, params = {}): DesignItem => ({
  element: { id, isFill: true, ...element },
  processingType: 'FILL_VECTOR_ENGRAVING',
  params: { ...laser, density: 100, ...params },
});

/**
 * The source lies outside the job folder and is never created, as the fake kit doesn't read it.
 * `Floyd` makes the photo a dithered one, which has one power for all dots.
 */
const photo = (id: string, element = {}, params = {}): DesignItem => ({
  element: { id, type: 'bitmap', extraPath: `/data/export/${id}`, oWidth: 300, oHeight: 200, ...element },
  processingType: 'BITMAP_ENGRAVING',
  params: { ...laser, density: 100, bitmapMode: 'Floyd', ...params },
});

/**
 * Stops before `setup`, so the queued files are not written yet. A test can still change the
 * platform or raise the stop flag in between.
 */
async function prepare(
  items: DesignItem[],
  {
    settings,
    mask,
    platform = new FakePlatform(),
  }: { settings?: ModeSettings; mask?: MaskInfo; platform?: FakePlatform } = {},
) {
  const { canvasData, deviceData } = createDesign(items, settings);
  const parser = new GeneratorDataParser(platform, mask);
  parser.parse(canvasData, deviceData);
  await parser.saveElements();
  return { platform, parser };
}

/**
 * The fields of the manifest are spread into the answer, so tests take `elements`, `head`, `tail`
 * or `params` straight from it.
 */
async function manifestOf(items: DesignItem[], settings?: ModeSettings) {
  const { platform, parser } = await prepare(items, { settings });
  await parser.setup();
  return { platform, ...platform.jobJson() };
}

// Sizes follow from the 10 x 10 mm default. Two equal cuts at 0, 0 and 20, 5 give a box of 30 x
// 15. The coarse fill is drawn with 50 * 6 = 300 dots per cm, so 10 x 4 mm become 300 x 120
// pixels, while its dpi stays 50 * 2.54 = 127. In dot mode without a resolution, 500 / 2.54 is
// about 196.9 dots per cm, hence 197 pixels. In the case with two passes, the cuts of the second
// pass have equal settings and become one element, which stays last although its hole lies in the
// first plate.
test.each([
  {
    design: 'equal cuts become one element',
    items: [cut('a', { path: 'M0 0' }), cut('b', { x: 20, y: 5, path: 'M20 5' })],
    elements: [
      {
        id: 'a',
        filename: 'a.svg',
        type: 'Vector',
        x: 0,
        y: 0,
        width: 30,
        height: 15,
        power: 500,
        speed: 600,
        planningMode: 'InsideFirst',
        priority_id: 22,
        layer_id: 1,
      },
    ],
  },
  {
    design: 'different cuts stay apart',
    items: [cut('a'), cut('b', {}, { power: 60, processingLightSource: 'red' })],
    elements: [
      { id: 'a', priority_id: 22 },
      { id: 'b', priority_id: 12, power: 600 },
    ],
  },
  {
    design: 'cuts stay apart when the power of one is the speed of the other',
    items: [
      { ...cut('a'), params: { power: 20, speed: 80 } },
      { ...cut('b'), params: { speed: 20, power: 80 } },
    ],
    elements: [
      { id: 'a', power: 200, speed: 4800 },
      { id: 'b', power: 800, speed: 1200 },
    ],
  },
  {
    design: 'a cut follows the line of a filled shape, too',
    items: [cut('a', { isFill: true }), cut('b', { x: 20 })],
    elements: [{ id: 'a', filename: 'a.svg', type: 'Vector', width: 30 }],
  },
  {
    design: 'what is open stays a line beside areas with the same settings',
    settings: { fillPlanning: 'group' },
    items: [fill('a'), fill('b', { isFill: false }), fill('c')],
    elements: [
      { id: 'a', type: 'bitmap' },
      { id: 'b', type: 'Vector' },
    ],
  },
  {
    design: 'a closed path with kerf is never merged',
    items: [
      cut('a', { isClosePath: true }, { enableKerf: true }),
      cut('b', { isClosePath: true }, { enableKerf: true }),
    ],
    elements: [
      { id: 'a', enableKerf: false },
      { id: 'b', enableKerf: false },
    ],
  },
  {
    design: 'what lies in a cut is cut before it, each pass for itself',
    items: [
      cut('plate', { width: 60, height: 40 }),
      cut('hole', { x: 5, y: 5 }, { power: 60 }),
      cut('plate again', { width: 60, height: 40, pass: 2 }, { power: 70 }),
      cut('hole again', { x: 5, y: 5, pass: 2 }, { power: 70 }),
    ],
    elements: [{ id: 'hole' }, { id: 'plate' }, { id: 'plate again' }],
  },
  {
    design: 'a slot that ends on the edge of a plate is cut before it, and equal outlines keep their order',
    items: [
      cut('plate', { width: 60, height: 40 }),
      cut('same plate', { x: 0.001, y: 0.001, width: 59.998, height: 39.998 }, { power: 70 }),
      cut('slot', { x: 50.001, y: 5 }, { power: 60 }),
    ],
    elements: [{ id: 'slot' }, { id: 'plate' }, { id: 'same plate' }],
  },
  {
    design: 'what reaches over the edge of a plate is cut before it, and neighbours keep their order',
    items: [
      cut('frame', { x: -5, y: -5, width: 70, height: 50 }, { power: 80 }),
      cut('plate', { width: 60, height: 40, ...open('M0,0L60,0L60,40L0,40L0,0') }),
      cut('notch', { x: 20, y: -1, width: 3, height: 5 }, { power: 60 }),
      cut('slanting line', { x: -1, y: -1, width: 62, height: 42, ...open('M-1,-1L61,41') }, { power: 65 }),
      cut('neighbour', { x: 64, width: 50, height: 39 }, { power: 70 }),
    ],
    elements: [
      { id: 'slanting line' },
      { id: 'notch' },
      { id: 'plate' },
      { id: 'frame' },
      { id: 'neighbour' },
    ],
  },
  {
    design: 'a plate is cut out behind its name, though a hole with its settings lies between the words',
    items: [
      cut('plate', { width: 60, height: 40 }),
      cut('name', { x: 5, y: 5, width: 50 }, { power: 60 }),
      cut('hole', { x: 25, y: 6, width: 5, height: 5 }),
    ],
    elements: [{ id: 'name' }, { id: 'plate' }],
  },
  {
    design: 'ignored displays are left out',
    items: [{ ...cut('a'), processIgnore: true }, cut('b')],
    elements: [{ id: 'b' }],
  },
  {
    design: 'a coarse fill is rendered finer than its density',
    items: [fill('a', { height: 4 }, { density: 50 })],
    elements: [
      {
        id: 'a',
        filename: 'a.png',
        type: 'bitmap',
        width: 300,
        height: 120,
        cWidth: 10,
        cHeight: 4,
        density: 50,
        gapNum: 6,
        dpi: [127, 127],
        powerMinMaxRange: [0, 500],
      },
    ],
  },
  {
    design: 'a fill without a density gets 100',
    items: [fill('a', {}, { density: undefined })],
    elements: [{ density: 100, dpi: [254, 254], width: 300 }],
  },
  {
    design: 'an imported fill is an outline',
    items: [fill('a', {}, { importVector: true })],
    elements: [{ filename: 'a.svg', type: 'Vector' }],
  },
  {
    design: 'photos with equal settings share a merge id',
    items: [photo('a', { width: 50, height: 20 }), photo('b'), photo('c', {}, { power: 60 })],
    elements: [
      { id: 'a', width: 500, height: 200, cWidth: 50, cHeight: 20, dpi: [254, 254], merge_id: 5000 },
      { id: 'b', merge_id: 5000 },
      { id: 'c', merge_id: 5001 },
    ],
  },
  {
    design: 'fills burnt at different heights are not rendered together',
    items: [fill('a'), fill('b', {}, { defocus: true, defocus_distance: 3 })],
    elements: [{ merge_id: 5000 }, { merge_id: 5001 }],
  },
  {
    design: 'dot mode takes its density from the resolution',
    items: [photo('a', {}, { bitmapEngraveMode: 'dot', dpi: 254, density: undefined })],
    elements: [{ dpi: [254, 254], density: 100, width: 100 }],
  },
  {
    design: 'a photo without a resolution gets that of a new one',
    items: [
      photo('a', {}, { density: null }),
      photo('b', {}, { bitmapEngraveMode: 'dot', dpi: null, density: 0 }),
    ],
    elements: [
      { density: 100, dpi: [254, 254], width: 100 },
      { dpi: [500, 500], width: 197 },
    ],
  },
  {
    design: 'an image with its own size stays in millimetres',
    items: [photo('a', {}, { notResize: true })],
    elements: [{ width: 10, height: 10 }],
  },
])('$design', async ({ items, elements, settings }) => {
  // Only the listed fields are compared, but the arrays must have the same length and order. So a
  // case also fails when an element is left over, missing or in the wrong place.
  const manifest = await manifestOf(items, settings);
  expect(manifest.elements).toMatchObject(elements);
});

test('the job folder holds the element files, the side files and the manifest', async () => {
  const items = [
    cut('a', { path: 'M1 2' }),
    fill('b', { x: 5, path: 'M5 0', fillRule: 'evenodd' }),
    photo('c'),
  ];
  // No accessories are configured, so head and tail stay empty.
  const { platform, head, tail, params } = await manifestOf(items, { pathPlanning: 'auto' });
  expect([head, tail]).toEqual(['', '']);
  expect(params).toMatchObject({
    processMode: 'LASER_PLANE',
    imageComposite: 'smart',
    imageCompositeCoefficient: 3,
    imagePlanning: 'default',
    dreedyTsp: false,
    accel: 2000,
    uMultiple: 0,
  });
  // The view box comes from the element's box, not from its path, which is copied unchanged.
  expect(platform.jobFile('a.svg')).toBe(
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 10 10" width="10" height="10" id="fill-svg">\n' +
      '<path fill="none" stroke="#000" stroke-width="1" d="M1 2"/>\n</svg>',
  );
  // Each entry maps an element's id to its drawing. The view box is in mm and starts at the
  // element's x of 5, whereas width and height are in pixels: 10 mm at 300 dots per cm.
  expect(platform.jobJson('svg-body.json')).toEqual([
    {
      b:
        '<svg xmlns="http://www.w3.org/2000/svg" viewBox="5 0 10 10" width="300" height="300" id="fill-svg">\n' +
        '<path fill="#000" stroke="none" fill-rule="evenodd" d="M5 0"></path>\n</svg>',
    },
  ]);
  // The first kit call belongs to the photo: 300 x 200 are its own pixels, and 100 x 100 are those
  // of 10 mm at a density of 100.
  expect(platform.kitCalls[0]).toEqual([
    ...['bitmap_processGray', '/data/export/c', 300, 200, 100, 100, 'Floyd', 127],
  ]);
  // The kit writes its result beside the source, so this also shows that the converted image was
  // brought into the job folder under the element's id.
  expect(platform.jobFile('c.png')).toBe('pixels by bitmap_processGray');
});

// Without a height the area would have no pixels to burn. Turning a shape leaves rests such as
// 6e-11, which have to be treated like 0.
test.each([
  ['a level line', 0],
  ['one that was turned or mirrored until it is level', 6e-11],
])('%s that is engraved as an area is as wide as one engraved line', async (_, height) => {
  const box = { x: 5, y: 20, width: 30, height };
  const { platform, elements } = await manifestOf([fill('a', { ...box, path: 'M5,20L35,20' })]);
  // The box grows by 0.05 mm to both sides of the line at y 20, and only in height, as the 30 mm
  // of length are enough. The drawn outline is slightly larger, from about 19.945 to 20.055.
  expect(elements).toMatchObject([{ x: 5, y: 19.95, cWidth: 30, cHeight: expect.closeTo(0.1) }]);
  const [{ a: image }] = platform.jobJson('svg-body.json');
  expect(image).toMatch(/ d="M5,20.055\d*L35,20.055\d*L35,19.945\d*L5,19.945\d*Z"/);
});

test('a single-line letter that is engraved as an area keeps the strokes at its edges', async () => {
  const letter = { x: 5, y: 20, width: 30, height: 40, path: 'M5,20L5,60L35,60L5,60Z' };
  const { elements } = await manifestOf([fill('a', letter)]);
  expect(elements).toMatchObject([
    { x: 4.95, y: 19.95, cWidth: expect.closeTo(30.1), cHeight: expect.closeTo(40.1) },
  ]);
});

// The path runs from 5,60 to 35,60, back again and then closes along its first stroke. Only the
// way there may remain; the closing quote in the expected text makes sure that nothing follows it.
test('a single-line letter that is burnt as a line is burnt once, not there and back', async () => {
  const path = 'M5 20L5 60L35 60L5 60Z';
  const { platform } = await manifestOf([cut('a', { path, charJSONs: [{ dPath: path }] })]);
  expect(platform.jobFile('a.svg')).toContain(' d="M5,20L5,60L35,60"');
});

// Without an exported file the pixels first go into the job folder as `origin_a.png`, since the
// kit takes a path. `toBe` compares the array itself, so it must arrive unconverted.
test('pixels that the canvas kept in memory are converted from a file like exported ones', async () => {
  const pixels = new Uint8ClampedArray(4);
  const { platform } = await manifestOf([photo('a', { extraPath: undefined, imgData: pixels })]);
  expect(platform.jobFile('origin_a.png')).toBe(pixels);
  expect(platform.jobFile('a.png')).toBe('pixels by bitmap_processGray');
});

// An empty text for the pixels and null for the letters count as absent: the photo falls back to
// its exported file, and the area to its path.
test('photos and areas are burnt, whatever the phone writes for pixels and letters that they do not have', async () => {
  const items = [photo('photo', { imgData: '' }), fill('area', { charJSONs: null })];
  const { platform, elements } = await manifestOf(items);
  expect(platform.jobFile('photo.png')).toBe('pixels by bitmap_processGray');
  expect(elements).toMatchObject([{ id: 'photo' }, { id: 'area' }]);
});

test('a path is only burnt within the box that is framed for it', async () => {
  // Takes away the default path, so that `dPath` is the only outline left.
  const onlyOwnPath = (dPath: string) =>
    prepare([cut('a', { x: 70, y: 80, path: undefined, dPath })]).then(
      ({ parser }) => parser.source.elements,
    );
  expect(await onlyOwnPath('M70 80L80 90')).toMatchObject([{ x: 70, y: 80 }]);
  // This path has the right size, but lies at 0, 0 instead of 70, 80. The laser would burn outside
  // the frame shown to the user.
  await expect(onlyOwnPath('M0 0L10 10')).rejects.toThrow('at another place');
});

// The error already comes from `prepare`, and the intact cut beside the picture doesn't save the
// job.
test('a picture without pixels fails the job instead of missing from it', async () => {
  const unread = photo('a', { extraPath: undefined, imageData: null });
  await expect(prepare([cut('b'), unread])).rejects.toThrow('A picture could not be read');
});

// Layers count only if the settings ask for them: `processPath` has no effect while the planning
// is `auto`. Where they count, the third cut returns to layer 1, as it shares the tag of the
// first.
test.each<{ settings: ModeSettings; layers: number[] }>([
  { settings: {}, layers: [1, 1, 1] },
  { settings: { pathPlanning: 'auto', processPath: 'layer' }, layers: [1, 1, 1] },
  { settings: { processPath: 'layer' }, layers: [1, 2, 1] },
  { settings: { pathPlanning: 'custom', isProcessByLayer: true }, layers: [1, 2, 1] },
])('layers are numbered in the order of their first element: $settings', async ({ settings, layers }) => {
  // Different powers keep the cuts from being merged, so that each one shows its own layer.
  const items = [
    cut('a', { layerTag: '#f00' }),
    cut('b', { layerTag: '#00f' }, { power: 1 }),
    cut('c', { layerTag: '#f00' }, { power: 2 }),
  ];
  const { elements } = await manifestOf(items, settings);
  expect(elements.map((element: { layer_id: number }) => element.layer_id)).toEqual(layers);
});

test('with several focal lengths every element carries its height', async () => {
  const items = [cut('a', { z: 3, layerTag: '3' }), cut('b', { z: 0, layerTag: '0' })];
  const { canvasData, deviceData } = createDesign(items, { isMultiFocalLen: true });
  const parser = new GeneratorDataParser(new FakePlatform());
  // The given order decides here instead of the first appearance: the cut with the tag 3 comes
  // first on the canvas, but gets layer 2.
  parser.layerOrder = ['0', '3'];
  parser.parse(canvasData, deviceData);
  await parser.saveElements();
  expect(parser.source.elements).toMatchObject([
    { customZ: 3, layer_id: 2 },
    { customZ: 0, layer_id: 1 },
  ]);
});

// A wobble of 2 mm in diameter reaches 1 mm beyond the path on every side, so a box from 10 to 20
// becomes one from 9 to 21. The photo at x 90 would widen it much further and is not counted as a
// bitmap either.
test('the box takes in what a wobbling cut reaches and leaves out what is not on the canvas', async () => {
  const wobble = { wobbleEnable: true, wobbleDiameter: 2 };
  const { parser } = await prepare([
    cut('a', { x: 10, y: 10 }, wobble),
    photo('b', { x: 90, nonCanvas: true }),
  ]);
  expect(parser.boundingRect).toEqual({ left: 9, top: 9, right: 21, bottom: 21, width: 12, height: 12 });
  expect([parser.vectorCount, parser.bitmapCount]).toEqual([1, 0]);
});

// The two cuts differ in power, so each has a file of its own. The queue is emptied before the
// first error is thrown, which is why `b.svg` exists although `a.svg` failed.
test('a failed write fails the setup once all others are done', async () => {
  const platform = new FakePlatform();
  platform.onWrite = (path) => {
    if (path.endsWith('a.svg')) throw new Error('disk full');
  };
  const { parser } = await prepare([cut('a'), cut('b', {}, { power: 1 })], { platform });
  await expect(parser.setup()).rejects.toThrow('disk full');
  expect(platform.jobFile('b.svg')).toBeDefined();
});

test('nothing is generated once the job was stopped', async () => {
  const platform = new FakePlatform();
  const { parser } = await prepare([cut('a'), cut('b', {}, { power: 1 })], { platform });
  // Set after `prepare`, so the stop falls into the first write of `setup`.
  platform.onWrite = () => {
    parser.stopFlag = true;
  };
  await expect(parser.setup()).rejects.toThrow('interrupt');
  const request = { inputDir: 'task/originalData/', outputFile: 'task/gcode.txt' };
  await expect(parser.generateProgram(request)).rejects.toThrow('interrupt');
  // Neither the rest of the setup nor the request for a program may reach the kit after the stop.
  expect(platform.kitCalls).toEqual([]);
});

// The kit reports success, but the flag was raised while it worked. The parser has to look at the
// flag again after the answer, or a stopped job would still deliver a program.
test('a program that was finished after the stop does not count', async () => {
  const { parser, platform } = await prepare([cut('a')]);
  platform.zqm.genGCode = async () => {
    parser.stopFlag = true;
    return { code: 0 };
  };
  await expect(parser.generateProgram({ inputDir: '', outputFile: '' })).rejects.toThrow('interrupt');
});

// The kit may give its code as a number or as text, and both have to be recognized as a failure.
test.each([3, '3'])('fills that could not be rendered fail the setup: code %o', async (code) => {
  const { parser, platform } = await prepare([fill('a')]);
  platform.zqm.zqmHandle = async () => ({ code });
  await expect(parser.setup()).rejects.toThrow('code 3');
});

/**
 * The two boxes differ on purpose: the first one, with its angle, places the mask for the crop,
 * and `canvasElementState` gives the frame of the job.
 */
const mask: MaskInfo = {
  ...{ svgText: '<svg/>', x: 10, y: 20, width: 40, height: 30, angle: 90 },
  canvasElementState: { x: 1, y: 2, width: 3, height: 4 },
};

test('a mask crops the elements and frames the job', async () => {
  const { parser, platform } = await prepare([photo('a', { x: 5, y: 5, width: 20 }), cut('b')], { mask });
  platform.zqm.cropCanvasElementsWithMask = async () => {
    // The kit answers with centres in mm. The cut is marked as not valid, so it has to keep the
    // box it had.
    const cropped = { id: 'a', valid: true, width: 12.34, height: 6, center_x: 20, center_y: 15 };
    const elements = [cropped, { id: 'b', valid: false }];
    platform.files.set('task/originalData/maskCutOutput.json', JSON.stringify({ elements }));
    return 'done';
  };
  await parser.setup();

  const config = platform.jobJson('maskCutInput.json');
  // The mask turns about its corner at 10, 20. Its centre lies 20, 15 away from there, which a
  // quarter turn makes -15, 20, so it ends at -5, 40. Rounding removes the small rest that the
  // cosine of 90 degrees leaves.
  expect(config.mask.transform.position.map(Math.round)).toEqual([-5, 40]);
  // Here the density is in dots per mm, so 100 per cm become 10. The position is the centre: 5 +
  // 20 / 2 and 5 + 10 / 2. Input and output are the same file, so the crop replaces the image.
  expect(config.inputs[0]).toEqual({
    id: 'a',
    type: 'bitmap',
    density: 10,
    file: '/data/task/originalData/a.png',
    transform: { position: [15, 10], width: 20, height: 10, rotation_deg: 0 },
    output_file: '/data/task/originalData/a.png',
  });
  // The uncropped image is kept under another name, as the crop overwrites `a.png`.
  expect(platform.jobFile('a_original.png')).toBe('pixels by bitmap_processGray');
  // 12.34 mm at 100 dots per cm are 123.4 pixels and thus 124. The corner is found from the
  // centre: 20 - 12.34 / 2 = 13.83 and 15 - 6 / 2 = 12.
  expect(platform.jobJson().elements).toMatchObject([
    { id: 'a', width: 124, height: 60, cWidth: 12.34, cHeight: 6, x: 13.83, y: 12 },
    { id: 'b', width: 10, height: 10, x: 0 },
  ]);
  // The frame is that of `canvasElementState`: 1 + 3 = 4 to the right and 2 + 4 = 6 at the bottom,
  // whatever the elements cover.
  expect(parser.boundingRect).toMatchObject({ left: 1, top: 2, right: 4, bottom: 6 });
});

// Each area of 100 x 100 mm has 3000 x 3000 pixels, so all 50 come to 450 million. With a limit of
// 200 million, at most 22 fit into one call, and both the rendering and the crop have to be split.
test('a slow phone, which is given up after some hundred million pixels, makes all areas of a large design', async () => {
  const areas = Array.from({ length: 50 }, (_, at) => fill(`area-${at}`, { width: 100, height: 100 }));
  const ids = areas.map(({ element }) => element.id);
  const { platform, parser } = await prepare(areas, { mask });
  const made: string[] = [];
  const make = (images: string[]) => {
    if (images.length * 3000 ** 2 > 200_000_000) throw new Error('no answer');
    made.push(...images);
  };
  platform.zqm.zqmHandle = async (_, { paths }) => {
    // The second path names the list of this call. Each of its entries has the element's id as
    // key, so the keys tell which images are made.
    const list = (paths as { value: string }[])[1]!.value.split('/').at(-1)!;
    make(platform.jobJson(list).flatMap(Object.keys));
    return { code: 0 };
  };
  platform.zqm.cropCanvasElementsWithMask = async () => {
    // The input file is read during the call, because every part of the crop writes its own list
    // to the same name.
    const cropped: string[] = platform
      .jobJson('maskCutInput.json')
      .inputs.map(({ id }: { id: string }) => id);
    make(cropped);
    const box = { valid: true, width: 50, height: 50, center_x: 25, center_y: 25 };
    const elements = cropped.map((id) => ({ id, ...box }));
    platform.files.set('task/originalData/maskCutOutput.json', JSON.stringify({ elements }));
    return 'done';
  };
  await parser.setup();
  // Every area is rendered once and cropped once, in order, and the first crop starts only after
  // the last area has been rendered.
  expect(made).toEqual([...ids, ...ids]);
  // Each call overwrites the result of the one before. The width of 50 on all elements shows that
  // every result was taken over in time.
  expect(platform.jobJson().elements).toEqual(ids.map((id) => expect.objectContaining({ id, cWidth: 50 })));
});

/**
 * Leaves a readable result without elements, as a finished cut would, and passes the answer on. So
 * a test can combine a result with an answer that reports a failure.
 */
function leaveCut<T>(platform: FakePlatform, answer?: T): T | undefined {
  platform.files.set('task/originalData/maskCutOutput.json', '{"elements":[]}');
  return answer;
}

// Each case breaks another sign of success: the answer, the promise, the result file or the code.
// Burning the uncropped elements instead would go past the mask, so all of them have to fail the
// setup.
test.each([
  ['answers nothing', async () => undefined],
  ['fails', () => Promise.reject(new Error('no memory'))],
  ['leaves no result', async () => 'done'],
  ['ends with a code', async (platform: FakePlatform) => leaveCut(platform, { code: 7 })],
])('a job is not burnt past its mask when the cut %s', async (_, crop) => {
  const { parser, platform } = await prepare([cut('a')], { mask });
  // The job was made before.
  leaveCut(platform);
  // The result of the earlier run is still in the folder at this point. In the case that answers
  // `done` without writing, that old file must not be taken for a new one.
  platform.zqm.cropCanvasElementsWithMask = () => crop(platform);
  await expect(parser.setup()).rejects.toThrow('mask');
});

// The id becomes part of file names such as `a.svg`, so separators of either kind are refused
// before a file is named after it.
test.each(['../../x', 'a/b', 'a\\b'])('the display id %s cannot leave the job folder', async (id) => {
  await expect(prepare([cut(id)])).rejects.toThrow('display id');
});

// The path is put into an attribute of the SVG. Unless quotes, angle brackets and ampersands are
// escaped, it would end the attribute early and add elements of its own.
test('path data cannot add markup', async () => {
  const { platform } = await manifestOf([cut('a', { path: '"/><script>&' })]);
  expect(platform.jobFile('a.svg')).toContain('d="&quot;/&gt;&lt;script&gt;&amp;"/>');
});

// Only the component `box` has a display, while the canvas holds its parts. They take over its
// power of 70, and as their settings are equal they become one element from x 20 to 50. The width
// of 30 shows that the second part is included, though `completeDeviceData` was only given the
// first.
test('the parts of a component are burnt as it is', async () => {
  const { canvasData, deviceData } = createDesign([cut('a'), cut('box', {}, { power: 70 })]);
  const [a, whole] = canvasData as [CanvasElement, CanvasElement];
  const part = (id: string, x: number) => ({ ...whole, id, x, rootComponentId: 'box' });
  const platform = new FakePlatform();
  const parser = new GeneratorDataParser(platform);
  parser.parse([a, part('one', 20), part('two', 40)], completeDeviceData([part('one', 20)], deviceData));
  await parser.saveElements();
  expect(parser.source.elements).toMatchObject([
    { id: 'a', power: 500 },
    { id: 'one', power: 700, x: 20, width: 30 },
  ]);
});

// Here the mark is missing from the display itself and stands in its parameter sets instead, where
// it has to be found as well.
test('what an older project leaves out is not burnt', () => {
  const { canvasData, deviceData } = createDesign([cut('a'), cut('b')]);
  const display = deviceData.displays.get('b')!;
  delete display.processIgnore;
  for (const set of Object.values(display.data)) Object.assign(set!, { processIgnore: true });
  const parser = new GeneratorDataParser(new FakePlatform());
  parser.parse(canvasData, deviceData);
  expect(parser.activeElementIds).toEqual(['a']);
});

// `parse` fails directly rather than through a promise, so the call is wrapped in a function.
test('a display without parameters fails the job', async () => {
  const { canvasData, deviceData } = createDesign([cut('a')]);
  deviceData.displays.set('a', {} as never);
  const parser = new GeneratorDataParser(new FakePlatform());
  expect(() => parser.parse(canvasData, deviceData)).toThrow('display config is empty.');
});

test.each([{}, null, 5])(
  'a display whose parameters are %o is refused, unless it is left out',
  (customize) => {
    const parse = (processIgnore: boolean) => {
      const { canvasData, deviceData } = createDesign([{ ...cut('a'), processIgnore }]);
      const [set] = Object.values(deviceData.displays.get('a')!.data);
      set!.parameter = { customize } as never;
      new GeneratorDataParser(new FakePlatform()).parse(canvasData, deviceData);
    };
    // The same broken parameters are accepted for an ignored display, as nothing of it is burnt
    // and it should not block the other elements.
    expect(() => parse(false)).toThrow('no parameters');
    expect(() => parse(true)).not.toThrow();
  },
);

// Each row spoils one value of a working element. The parameters are spread over those of `laser`,
// so undefined really removes a value. A power of 1000 percent becomes 10000 against a limit of
// 1000, and an infinite speed counts as no number.
test.each<[params: object, element?: object]>([
  [{ speed: 0 }],
  [{ speed: null }],
  [{ speed: undefined }],
  [{ speed: '' }],
  [{ speed: Number.POSITIVE_INFINITY }],
  [{ power: -5 }],
  [{ power: 1000 }],
  [{ power: 'x' }],
  [{ power: null }],
  [{ power: undefined }],
  [{ repeat: 1e9 }],
  [{}, { y: Number.NaN }],
  [{}, { height: undefined }],
  [{}, { width: null }],
])('a damaged design is not burnt: %o %o', async (params, element = {}) => {
  // Lines, areas and photos take different ways to the manifest, so each value is tried on all
  // three. No message is compared, as the check that refuses it may differ.
  for (const make of [cut, fill, photo])
    await expect(manifestOf([make('a', element, params)])).rejects.toThrow();
});

test('the grays of a photo are burnt with a power that there is', async () => {
  const burnt = (...range: unknown[]) =>
    manifestOf([photo('a', {}, { bitmapMode: 'grayscale', powerMinMaxRange: range })]);
  // 500 percent is beyond full power. The other ranges have no usable upper end; null in
  // particular would turn into 0 when converted, and the photo would be burnt with next to
  // nothing.
  for (const range of [[0, 500], [0, null], [60], []]) await expect(burnt(...range)).rejects.toThrow('power');
  await expect(burnt(0, 100)).resolves.toBeDefined();
  // A photo without a range gets one from 0 to its power. If the power is missing too, that range
  // has no upper end and is refused in the same way.
  const powerless = photo('a', {}, { bitmapMode: 'grayscale', power: undefined });
  await expect(manifestOf([powerless])).rejects.toThrow('power');
});
