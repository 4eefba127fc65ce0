/*
 * Asks the page of the native screens for the 3D preview of a UV design, compares the answer with
 * three expected layers and looks for their picture files in the simulated phone's storage. The
 * phone, the cloud and the page start once, in this order, since the cloud needs the phone's
 * address and the page needs both.
 */
import { access } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { openUvDesign } from '@/sim/machines/uv/test-design';
import { callPage } from '@/sim/phone/call';
import { startCloud } from './harness/cloud';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const { page, errors } = await openPage(phone.address, cloud.url);
await page.waitForFunction(() => globalThis.__orvelBridgeDispatch && document.querySelector('#app > *'));

interface Preview {
  baseDir: string;
  elements: { id: string; files: { color: string; depth: string } }[];
}

test('the native screens show what will be printed, also without the printer', async () => {
  const { path, id } = await openUvDesign(phone);
  const request = { vyxPath: path, canvasId: id };
  const { code, msg, data } = await callPage('pv/preview3d/prepare', request, { address: phone.address });
  expect({ code, msg }).toMatchObject({ code: 'SUCCESS' });
  const { baseDir, elements } = data as Preview;
  // An array in toMatchObject must have the same length, so a fourth layer would fail here, while
  // additional fields of a layer are ignored.
  expect(elements).toMatchObject([
    {
      id: 'star',
      inkMode: 'W',
      modeType: 1,
      depth: 0.04,
      printPos: { x: 50, y: 40, width: 100, height: 94 },
    },
    { id: 'star', inkMode: 'C', modeType: 1, depth: 0.06 },
    { id: 'badge', inkMode: 'WC', modeType: 3, depth: 0.2 },
  ]);
  for (const { files } of elements) {
    // access rejects when a file is missing, which fails the test.
    for (const name of [files.color, files.depth]) await access(phone.files.onDisk(`${baseDir}/${name}`));
  }
  expect(errors).toEqual([]);
});
