import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterAll, expect, test } from 'vitest';
import { createDesign } from '@/gcode/job/fake-platform';
import { GcodeGeneratorService } from '@/gcode/service';
import { startTestPlatform } from './test-platform';

const platform = await startTestPlatform();
afterAll(() => platform.close());

setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

const PICTURES = 20;
const SIDE = 2000;
const PICTURE_BYTES = SIDE * SIDE * 4;

function bytesHeld(): number {
  collectGarbage();
  return process.memoryUsage().arrayBuffers;
}

test('a job with many large pictures holds only a few of them at a time', async () => {
  await platform.files.write('export/photo', new Uint8Array(PICTURE_BYTES).fill(100));
  const items = Array.from({ length: PICTURES }, (_, at) => ({
    element: { id: `photo${at}`, type: 'BITMAP', extraPath: 'export/photo', oWidth: SIDE, oHeight: SIDE },
    processingType: 'BITMAP_ENGRAVING',
    // As fine as the picture itself.
    params: { power: 50, speed: 100, density: SIDE, bitmapMode: 'grayscale', powerMinMaxRange: [1, 50] },
  }));

  const before = bytesHeld();
  let most = 0;
  const watch = setInterval(() => {
    most = Math.max(most, bytesHeld() - before);
  }, 50);
  await new GcodeGeneratorService(platform).generateGcode({
    deviceType: 'SabloMax',
    type: 'process',
    ...createDesign(items),
  });
  clearInterval(watch);
  expect(most / PICTURE_BYTES).toBeGreaterThan(0.5);
  expect(most / PICTURE_BYTES).toBeLessThan(4);
});
