/*
 * Checks that the values shown in the parameter form are those a laser burns, also after the
 * project is opened again. A canvas is edited through the form, then burntAs parses it as a job
 * while shownAs asks the form, and both write the values as the same kind of text so that they can
 * be compared. openAgain builds a second canvas and form from the exported design and the stored
 * values, and its job has to equal the first.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { CanvasDriver } from '@/canvas/testing/driver';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { useFakePage } from '@/exts/laser/fake-laser';
import { DataSourceHolder } from '@/main/shell/project-data/data-source-holder';
import type { ProjectDataSource } from '@/main/shell/project-data/project-data-source';
import type { ExportedCanvas } from '@/main/shell/project-data/project-types';
import { startTestPlatform } from '@/sim/phone/kit/test-platform';
import { connectLaser } from './connect-laser';
import { loadEditor, readForJob, startEditing } from './edited-canvas';
import { displaysOn, editInForm, openForm } from './form-edits';
import { seeds } from './seeds';

useFakePage();
beforeEach(() => {
  vi.stubGlobal('__PAD_CUSTOM_BUILD__', true);
});
await loadEditor();
const phone = await startTestPlatform();
afterAll(() => phone.close());
afterAll(() => DataSourceHolder.clear());

const SHOWN = ['processingType', 'power', 'speed', 'repeat'];

/** How each shape is burnt, without the photos. The parts of a component count under its id. */
async function burntAs(laser: SabloMaxDevice, driver: CanvasDriver): Promise<[id: string, how: string][]> {
  // Replaces the laser's own reader, so that parseData gets its displays from this driver's
  // canvas. Shapes outside are not excluded.
  laser.getCanvasData = async () => (await readForJob(driver, { excludeOutSide: false })) as never;
  await laser.processing.parseData({ isWalkBorder: false });
  // Each element config gives an entry, so a component with three parts appears three times under
  // one id.
  return laser.dataParser!.elementsData.flatMap(({ processingParams: params, elementConfig }) =>
    elementConfig.map(({ id, rootComponentId }): [string, string] => [
      String(rootComponentId || id),
      SHOWN.map((name) => params[name]).join(' '),
    ]),
  );
}

/** What the form shows for each display, as far as all its fields have a single value. */
function shownAs(form: ProjectDataSource, driver: CanvasDriver): Map<string, string> {
  const shown = displaysOn(driver).map((display): [string, string | undefined] => {
    form.elements = [display];
    const values = form.getProcessDataValues();
    // A single null or undefined field leaves the display out of the map, and the test then
    // demands nothing of it. A 0 counts as a value.
    const isClear = SHOWN.every((name) => values[name] != null);
    return [display.id, isClear ? SHOWN.map((name) => values[name]).join(' ') : undefined];
  });
  return new Map(shown.filter((entry): entry is [string, string] => entry[1] !== undefined));
}

/** Opens the project again, as it was stored. */
function openAgain(laser: SabloMaxDevice, { canvas }: CanvasDriver, stored: ExportedCanvas): CanvasDriver {
  const again = new CanvasDriver();
  // Cloned, so that the two canvases share no objects.
  const design = structuredClone(canvas.exportCanvasProjectJSON());
  again.canvas.importCanvasProjectJSON(design, { fromProjectInit: true });
  const { id } = again.canvas;
  const canvases = [{ id, displays: displaysOn(again) }];
  // The stored values are filed under the id that the new canvas has after the import.
  openForm(laser, again).setProjectData(new Map([[id, stored]]), canvases, [], laser.id);
  return again;
}

test.each(seeds(12))('what user %i sees in the form is burnt, also when he opens it again', async (seed) => {
  // Seeds 0, 1 and 2 take the three lasers in turn, and seed 3 starts over.
  const laser = connectLaser(phone, { laser: ['SabloMax', 'LR360', 'LR390'][seed % 3]! });
  const driver = startEditing();
  const form = openForm(laser, driver);
  form.elements = displaysOn(driver);
  const done = editInForm(seed, driver, form).join(', ');

  const burnt = await burntAs(laser, driver);
  // Cloned before shownAs moves the form from display to display, so that nothing done to the form
  // later can alter what counts as stored.
  const stored = structuredClone(form.projectData.get(driver.canvas.id)!);
  const shown = shownAs(form, driver);
  // A shape that the form does not show clearly passes here, and is only covered by the comparison
  // after reopening.
  expect(
    burnt.filter(([id, how]) => shown.has(id) && shown.get(id) !== how),
    done,
  ).toEqual([]);

  const again = openAgain(laser, driver, stored);
  // Sorted because the order of burning is not compared here. The parts of a component stay
  // separate entries, so their number has to match, too.
  expect((await burntAs(laser, again)).sort(), done).toEqual(burnt.sort());
  driver.destroy();
  again.destroy();
});

test('the captions of a test grid are engraved the same way when the project is opened again', async () => {
  const laser = connectLaser(phone, { laser: 'SabloMax' });
  const driver = new CanvasDriver();
  const form = openForm(laser, driver);
  const style = { fontFamily: 'Noto', fontSubfamily: 'Regular', fontSize: 40 };
  driver.load([{ type: 'TEXT', id: 'caption', text: 'HELLO', style, x: 20, y: 20 }]);
  const ids = ['caption'];
  const { id: targetCanvasId } = driver.canvas;
  // The caption starts out as a cut. The test grid then makes it a filled engraving, so the
  // expected text can only come from the values given for the captions.
  form.setBatchDisplays({ targetCanvasId, displayJSONs: displaysOn(driver) }, 'VECTOR_CUTTING', ids);
  const value = { power: 40, speed: 90, repeat: 2 };
  form.updateParamTest({
    testDisplays: [],
    textDisplays: { ids, processingType: 'FILL_VECTOR_ENGRAVING', value },
  });
  const again = openAgain(laser, driver, structuredClone(form.projectData.get(targetCanvasId)!));
  expect(await burntAs(laser, again)).toEqual([['caption', 'FILL_VECTOR_ENGRAVING 40 90 2']]);
  driver.destroy();
  again.destroy();
});
