/*
 * Checks random designs in two ways: a print job is made from a project file and read back, and an
 * editor page draws the same kind of design on its canvas. Both rest on the one phone started
 * here. The print tests hand a connection on to each other, and the canvas tests share a single
 * page.
 */
import { expect, test } from 'vitest';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import { startNativeScreens } from '../harness/native-screens';
import { openPage } from '../harness/page';
import { canvasPrintDifferences } from './canvas-print';
import { loadFonts } from './draw-design';
import { ownLayers } from './own-layers';
import { photoDifferences } from './photo-differences';
import { randomPrintDesign, showIgnored } from './print-design';
import { printDifferences, readPrint } from './print-differences';
import { openProject, PROJECT } from './project-file';
import { seeds } from './seeds';

const { phone, ask, connect } = await startNativeScreens();
await loadPathGeometryKit();
await loadFonts();

/**
 * The order counts: a design goes to the entry whose index is the remainder of its seed by the
 * length of this list, so seed 9 goes to index 2, ROTATE_ATTACHMENT. Entries with the same serial
 * number stand together, which spares connections.
 */
const PRINTERS = [
  { model: 'PV220', sn: 'PV220SIM0022', mode: 'UV_PRINT' },
  { model: 'PV220', sn: 'PV220SIM0022', mode: 'ROLL_MATERIAL' },
  { model: 'PV220', sn: 'PV220SIM0022', mode: 'ROTATE_ATTACHMENT' },
  { model: 'PV220', sn: 'PV220SIM0023', mode: 'DTF_PRINT' },
  { model: 'PV220', sn: 'PV220SIM0023', mode: 'DTG_PRINT' },
  { model: 'PV210', sn: 'PV210SIM0030', mode: 'LASER_PLANE' },
  { model: 'PV230', sn: 'PV230SIM0031', mode: 'LASER_PLANE' },
];

/** Each design is printed by one of the printers. As this takes a whole page, the usual run only tries a few. */
const prints = PRINTERS.flatMap((printer, at) =>
  seeds(14)
    .filter((seed) => seed % PRINTERS.length === at)
    .map((seed) => ({ seed, ...printer })),
);
/**
 * The serial number that the last passed design was printed with; the next design connects only if
 * its own differs.
 */
let connected = '';
const inkLayers = await ownLayers();

test.each(prints)('design $seed is printed by a $model as it is drawn', async ({ seed, model, sn, mode }) => {
  if (connected !== sn) await connect(sn);
  // After a failure the page may have been loaded again.
  connected = '';
  const design = randomPrintDesign(seed, mode === 'DTG_PRINT');
  // A film is printed as a whole.
  if (model !== 'PV220') showIgnored(design);
  await openProject(phone.files, { mode, ...design }, ({ customize }) => ({
    materialType: 'customize',
    parameter: { customize: { ...customize, customLayered: { inkLayers } } },
  }));
  const { code, msg } = await ask('pm/generateGcodeFromVyx', {
    ...PROJECT,
    processableElementIds: design.chosen,
  });
  // Where no job was made, the message or else the code takes the place of the print, so the
  // comparison receives the reason.
  const print =
    code === 'SUCCESS' ? await readPrint(phone.files, `/AppData/${model}/preview`) : (msg ?? code);
  expect(printDifferences(design, print), mode).toEqual([]);
  connected = sn;
});

const { page: editor } = await openPage(phone.address);
await editor.goto(new URL('dev/editor/index.html?design=empty', editor.url()).href);
// The tests below reach the canvas through this global, so they have to wait until the page has
// set it.
await editor.waitForFunction(() => globalThis.KCMG);

test.each(seeds(15))('the photos of design %i look on a canvas as they were drawn', async (seed) => {
  expect(await photoDifferences(editor, seed)).toEqual([]);
});

test.each(seeds(15))('a page makes the picture of design %i as it was drawn', async (seed) => {
  expect(await canvasPrintDifferences(editor, seed)).toEqual([]);
});
