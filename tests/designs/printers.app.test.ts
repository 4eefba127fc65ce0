/*
 * Checks that what the printers make of random designs looks like the drawing. A seed gives a
 * design, which is stored as the phone's open project before the page is asked to generate the
 * job. The preview files are then compared with the design, and a refusal goes into the same
 * comparison as a plain message. All cases share one phone and its connection.
 */
import { describe, expect, test } from 'vitest';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import { startNativeScreens } from '../harness/native-screens';
import { loadFonts } from './draw-design';
import { randomPrintDesign } from './print-design';
import { printDifferences, readPrint } from './print-differences';
import { openProject, PROJECT } from './project-file';
import { seeds } from './seeds';

const { phone, ask, connect } = await startNativeScreens();
await loadPathGeometryKit();
await loadFonts();

/**
 * The `sn` that the last passed design left connected. A failed expectation leaves it empty, so
 * the next design connects again.
 */
let connected = '';

// A whole page works on them: a few are enough for the usual run.
describe.each([
  { model: 'PV220', sn: 'PV220SIM0022', mode: 'UV_PRINT' },
  { model: 'PV220', sn: 'PV220SIM0022', mode: 'ROLL_MATERIAL' },
  { model: 'PV220', sn: 'PV220SIM0023', mode: 'DTF_PRINT' },
  { model: 'PV210', sn: 'PV210SIM0030', mode: 'LASER_PLANE' },
  { model: 'PV230', sn: 'PV230SIM0031', mode: 'LASER_PLANE' },
])('$model, $mode', ({ model, sn, mode }) => {
  test.each(seeds(3))('design %i is printed as it is drawn', async (seed) => {
    if (connected !== sn) await connect(sn);
    // After a failure the page may have been loaded anew.
    connected = '';
    const design = randomPrintDesign(seed);
    await openProject(phone.files, { mode, ...design }, ({ customize }) => ({ parameter: { customize } }));
    const { code, msg } = await ask('pm/generateGcodeFromVyx', PROJECT);
    const print = code === 'SUCCESS' ? await readPrint(phone.files, `/AppData/${model}/preview`) : msg;
    expect(printDifferences(design, print)).toEqual([]);
    connected = sn;
  });
});
