/*
 * Checks that a shape drawn over a spot in the photo of a laser's bed is burnt on that spot of the
 * real bed. The backdrop code places a photo in the canvas, and the test works out where the mark
 * lies in it and draws a rectangle there with the user's tools. The design then goes through job
 * preparation to a simulated laser, whose burnt lines are measured in millimetres. A wrong size,
 * shift or direction anywhere on this way moves the centre off the mark.
 */
import { afterAll, expect, test, vi } from 'vitest';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import { CanvasDriver } from '@/canvas/testing/driver';
import type { BackgroundOptions } from '@/canvas/view/backgrounds';
import type { CanvasViewport } from '@/canvas/view/viewport';
import { useFakePage } from '@/exts/laser/fake-laser';
import { showBackdrop } from '@/main/device/extensions/canvas-backdrop';
import { ModuleService } from '@/main/shell/modules/module-service';
import { DataSourceHolder } from '@/main/shell/project-data/data-source-holder';
import { startTestPlatform } from '@/sim/phone/kit/test-platform';
import { connectLaser } from './connect-laser';
import { readForJob } from './edited-canvas';
import { settingsFor } from './edited-differences';
import { LaserBench } from './laser-bench';
import { boxAround, centreOf } from './plane';

useFakePage();
await loadPathGeometryKit();
const phone = await startTestPlatform();
const bench = await LaserBench.start();
afterAll(() => Promise.all([bench.close(), phone.close()]));

/** A photo that still loads; its size is that of the bed. */
class Photo {
  complete = false;
  addEventListener() {}
  removeEventListener() {}
}

/** The place of the mark, as shares of the bed's side. */
const MARK = { x: 0.3, y: 0.8 };
const ATTACHMENTS = ['LASER_PLANE', 'LASER_CYLINDER', 'CONVEYOR_EXTENSION'];

// The bed is the length of its side in mm. Each mode is run in turn on the same canvas.
test.each([
  { laser: 'SabloMax', bed: 220, modes: ATTACHMENTS },
  { laser: 'LR360', bed: 115, modes: ['LASER_PLANE'] },
  { laser: 'LR390', bed: 200, modes: ATTACHMENTS },
])('what is drawn on a mark in the photo of a $laser is burnt on the mark', async ({ laser, bed, modes }) => {
  // Makes a Photo count as an image element, since there is no real one here.
  vi.stubGlobal('HTMLImageElement', Photo);
  vi.stubGlobal('__PAD_CUSTOM_BUILD__', true);
  const driver = new CanvasDriver();
  const view = driver.canvas.viewport as CanvasViewport;
  const updateCanvasBackdrop = (place: BackgroundOptions, photo: unknown) =>
    view.updateBackgroundImage(place, photo);
  // Leads the backdrop into the viewport of this driver, which is the one drawn on below.
  vi.spyOn(ModuleService, 'editorService').mockReturnValue({ updateCanvasBackdrop } as never);
  const project = vi.spyOn(DataSourceHolder, 'dataSource', 'get');
  for (const mode of modes) {
    project.mockReturnValue({ currentDeviceData: { mode } } as never);
    showBackdrop(new Photo() as never, connectLaser(phone, { laser }));
    // The photo stays when the user takes the attachment out.
    view.resize({ width: 500, height: 900 }, { width: bed, height: bed });
    view.clearLayer();
    const picture = view.backgroundSprite!;
    // No frame has been drawn since the photo was placed, so its matrix has to be computed before
    // it is used.
    picture.updateLocalTransform();
    const { width, height } = picture.pictureSize;
    // The picture's origin is its centre, so the shares are moved by a half: 0.3 becomes -0.2 of
    // the width, and 0.8 becomes 0.3 of the height. As the two differ and neither is in the
    // middle, a swapped or mirrored axis would show.
    const { x, y } = picture.localTransform.apply({
      x: (MARK.x - 0.5) * width,
      y: (MARK.y - 0.5) * height,
    });
    // Draws a square that reaches 3 units from the mark to each side, so its centre is the mark
    // itself.
    driver
      .tool('RECT')
      .press(x - 3, y - 3)
      .move(x + 3, y + 3)
      .release()
      .tool('SELECT')
      .frame();
    const displays = await readForJob(driver);
    // Moves without power are left out, as the way to the shape would widen the box.
    const burnt = (await bench.burnDisplays(displays, settingsFor(displays))).filter(({ power }) => power);
    const [burntX, burntY] = centreOf(boxAround(burnt.flatMap(({ start, end }) => [start, end])));
    // On a bed of 220 mm the mark lies at 66 and 176 mm. By default, toBeCloseTo allows a
    // difference of less than 0.005.
    expect(burntX).toBeCloseTo(MARK.x * bed);
    expect(burntY).toBeCloseTo(MARK.y * bed);
  }
  driver.destroy();
  vi.restoreAllMocks();
});
