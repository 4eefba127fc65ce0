/*
 * Runs `prepareVyxContext` against a fake platform and checks both the context it returns and the
 * calls that reach the kit. `read` stores a project as JSON under `design.vyx`, prepares it, and
 * hands back the platform for further checks. A test that passes `canvasData` skips the kit's
 * conversion; one that leaves it out gets the displays of `projectCanvas` through the kit.
 */
import { expect, test } from 'vitest';
import { createDesign, FakePlatform } from './job/fake-platform';
import type { CanvasElement } from './job/types';
import { withoutLongTexts } from './long-texts';
import { prepareVyxContext, type VyxOptions } from './project-context';

const display = (id: string, fields: Partial<CanvasElement> = {}): CanvasElement => {
  return { id, type: 'PATH', x: 0, y: 0, width: 10, height: 10, ...fields };
};

/**
 * One display for each default processing type. The photo is marked as a fill too, so it also
 * proves that the bitmap type is decided before `isFill`.
 */
const canvasData = [
  display('photo', { type: 'BITMAP', isFill: true }),
  display('fill', { isFill: true }),
  display('line'),
];
/**
 * Stands in front of the others in `projectCanvas`, so each comparison with `canvasData` also
 * shows that hidden displays are dropped.
 */
const hidden = display('hidden', { visible: false });

async function read(project: object, options: VyxOptions = {}) {
  const platform = new FakePlatform();
  platform.projectCanvas = [hidden, ...canvasData];
  platform.files.set('design.vyx', JSON.stringify(project));
  const context = await prepareVyxContext(platform, '/data/design.vyx', options);
  return { context, platform };
}

test('of a project with photos only the rest is read', async () => {
  // 400,000 characters, well over the 100,000 bytes from which a text is emptied. The backslash
  // and quote at its start become three backslashes and a quote in JSON; the odd count means that
  // this quote must not end the text.
  const photo = `\\"${'/9j+'.repeat(100_000)}`;
  const name = 'a "Büro" \\';
  const device = { data: { one: { mode: name, displays: {}, data: {} } } };
  // The second photo ends in a backslash, stored as two, so the quote after it does end the text.
  // The short name has the same traps and must survive unchanged.
  const displays = [{ base64: photo }, { base64: `${photo}\\`, name }];
  const { platform, context } = await read(
    { canvas: [{ displays }], canvasId: 'one', extId: 'LR360', device },
    { canvasData: [] },
  );
  expect(context).toMatchObject({ deviceType: 'LR360', deviceData: device.data.one });
  const json = new Uint8Array(await platform.fs.read2Buffer('design.vyx'));
  const rest = JSON.parse(new TextDecoder().decode(withoutLongTexts(json)));
  expect(rest.canvas[0].displays).toEqual([{ base64: '' }, { base64: '', name }]);
});

test('displays without processing data get the default parameters of their kind', async () => {
  const { context, platform } = await read({ canvasId: 'one' });
  expect(platform.kitCalls).toEqual([
    [
      'parseVyx2CanvasData',
      {
        vyxPath: '/data/design.vyx',
        canvasDataPath: '/data/task/canvasData/canvasData.json',
        activeCanvasId: 'one',
      },
    ],
  ]);
  expect(context).toMatchObject({ deviceType: 'SabloMax', type: 'process', canvasData });
  const types = [...context.deviceData.displays].map(([id, { processingType }]) => [id, processingType]);
  expect(types).toEqual([
    ['photo', 'BITMAP_ENGRAVING'],
    ['fill', 'FILL_VECTOR_ENGRAVING'],
    ['line', 'VECTOR_ENGRAVING'],
  ]);
});

test('the processing data of the chosen canvas is taken from the project', async () => {
  const { deviceData } = createDesign([{ element: { id: 'line' }, processingType: 'VECTOR_CUTTING' }]);
  // JSON has no maps, so they are stored as this record. Here one lies inside another: the canvas
  // map holds device data whose `displays` is a map too.
  const asStored = (map: Map<string, unknown>) => ({ dataType: 'Map', value: [...map] });
  const stored = { ...deviceData, displays: asStored(deviceData.displays) };
  const device = { data: asStored(new Map([['two', stored]])) };
  // Canvas `two` has to win over `one`, which the project names as active. Under `one` there is no
  // data, and the defaults would show up instead.
  const options = {
    processingOptions: { canvasInfo: { activeCanvasId: 'two' } },
    canvasData: [display('line')],
  };
  const { context, platform } = await read({ canvasId: 'one', extId: 'LR360', device }, options);
  expect(platform.kitCalls).toEqual([]);
  expect(context).toMatchObject({ deviceType: 'LR360', deviceData });
});

test('only displays that are chosen and shown are burnt', async () => {
  // The unknown id `gone` does no harm beside one that matches, but alone it leaves nothing to
  // burn and has to fail.
  const choose = (...elementIds: string[]) => read({ canvasId: 'one' }, { elementIds });
  expect((await choose('line', 'gone')).context.canvasData).toEqual([display('line')]);
  // Can be chosen by the id of its root component, though no display has the id `box` itself.
  const part = display('part', { rootComponentId: 'box' });
  const { context } = await read(
    { canvasId: 'one' },
    { canvasData: [part, ...canvasData], elementIds: ['box'] },
  );
  expect(context.canvasData).toEqual([part]);
  expect((await choose()).context.canvasData).toEqual(canvasData);
  await expect(choose('gone')).rejects.toThrow('Nothing of what was chosen');
});

test('a project that the kit can not convert fails, and leaves nothing of the last one', async () => {
  const { platform } = await read({ canvasId: 'one' });
  // Reports failure by its result only and writes no file. The first `read` left a converted
  // canvas behind, which would be taken for the new one if it weren't removed before the
  // conversion.
  platform.zqm.parseVyx2CanvasData = async () => ({ code: -1 });
  await expect(prepareVyxContext(platform, '/data/design.vyx', {})).rejects.toThrow("can't be converted");
});
