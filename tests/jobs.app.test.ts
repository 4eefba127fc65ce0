/*
 * Compares the programs on the development page for jobs with their designs, by the pixels of the
 * drawing, and with the file on the phone, by its text. All tests use one page, so each chooses
 * its design first and leaves the layers shown.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const { page, errors } = await openPage(phone.address);
// Resolved against the page's present address, the path keeps its host and port.
await page.goto(new URL('dev/jobs/index.html', page.url()).href);

const press = (role: 'radio' | 'checkbox', name: string) =>
  page.getByRole(role, { name, exact: true }).click();

/** The pixels of the drawing that look different when the layer is shown. */
async function pixelsOf(layer: string): Promise<Set<number>> {
  // Reads each pixel as one number in place of four bytes, so 100 x 50 pixels give 5000 values to
  // compare.
  const read = () =>
    page.evaluate(() => {
      const canvas = document.querySelector('canvas')!;
      const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
      return Array.from(new Uint32Array(data.buffer));
    });
  const shown = await read();
  await press('checkbox', layer);
  const hidden = await read();
  // The second press shows the layer again. The layer must be visible on entry, or the two
  // readings would change places and it would end up hidden.
  await press('checkbox', layer);
  return new Set(shown.flatMap((pixel, at) => (pixel === hidden[at] ? [] : [at])));
}

test.each([
  ['Shapes', '50 x 45 mm at 15, 15'],
  ['Text', '92.8 x 28 mm at 14.2, 36.4'],
  ['Drawing', '74 x 74 mm at 18, 18'],
  ['Rotary', '160 x 60 mm at 30, 44'],
])('the program of "%s" runs along the design', async (title, area) => {
  await press('radio', title);
  await page.getByText(area).waitFor();
  const program = await pixelsOf('Program');
  // The program is hidden while the design is measured, since pixels that it covers wouldn't
  // change with the design.
  await press('checkbox', 'Program');
  const design = await pixelsOf('Design');
  await press('checkbox', 'Program');
  // Also rules out an empty program, for which the share below would be 0 / 0.
  expect(program.size).toBeGreaterThan(1000);
  const beside = [...program].filter((at) => !design.has(at));
  // The lines of a fill are drawn as broad as a pixel, and so reach over its edge.
  expect(beside.length / program.size).toBeLessThan(0.04);
  expect(errors).toEqual([]);
});

test('the programs that are shown are those on the phone', async () => {
  await press('radio', 'Shapes');
  await page.getByText('50 x 45 mm at 15, 15').waitFor();
  await page.getByText('Program', { exact: true }).last().click();
  const shown = await page.locator('pre').first().textContent();
  expect(readFileSync(`${phone.files.root}/AppData/task/gcode.txt`, 'utf8')).toContain(shown);
  expect(shown).toContain('G0X15.000Y15.000\nG1X65.000\nG1Y45.000\nG1X15.000\nG1Y15.000\n');
});
