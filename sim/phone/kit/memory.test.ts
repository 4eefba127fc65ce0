/*
 * Checks how much buffer memory a job with many large pictures holds. Memory is measured after
 * forced collections, once before the job and then at each file write during it, and the highest
 * growth is compared with the size of one picture.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterAll, expect, test, vi } from 'vitest';
import { createDesign } from '@/gcode/job/fake-platform';
import { GcodeGeneratorService } from '@/gcode/service';
import { startTestPlatform } from './test-platform';

const platform = await startTestPlatform();
afterAll(() => platform.close());

setFlagsFromString('--expose-gc');
/**
 * A new context gets `gc` because the flag is already set, so the order of these lines matters.
 */
const collectGarbage: () => void = runInNewContext('gc');

const PICTURES = 20;
const SIDE = 2000;
const PICTURE_BYTES = SIDE * SIDE * 4;

function bytesHeld(): number {
  collectGarbage();
  // Buffers are freed in a thread of their own, which the next collection waits for.
  collectGarbage();
  return process.memoryUsage().arrayBuffers;
}

test('a job with many large pictures holds only a few of them at a time', async () => {
  const items = Array.from({ length: PICTURES }, (_, at) => ({
    element: { id: `photo${at}`, type: 'BITMAP', extraPath: 'export/photo', oWidth: SIDE, oHeight: SIDE },
    processingType: 'BITMAP_ENGRAVING',
    // As fine as the picture itself.
    params: { power: 50, speed: 100, density: SIDE, bitmapMode: 'grayscale', powerMinMaxRange: [1, 50] },
  }));

  await platform.files.write('export/photo', new Uint8Array(PICTURE_BYTES).fill(100));
  const before = bytesHeld();
  let most = 0;
  // A result is written while its picture is still in memory.
  const { files } = platform;
  // Keeps the real method, bound to its object, before the spy replaces it; otherwise the
  // replacement would call itself.
  const write = files.write.bind(files);
  vi.spyOn(files, 'write').mockImplementation((...args) => {
    most = Math.max(most, bytesHeld() - before);
    return write(...args);
  });
  await new GcodeGeneratorService(platform).generateGcode({
    deviceType: 'SabloMax',
    type: 'process',
    ...createDesign(items),
  });
  // The lower limit proves that the measurement sees the pictures at all. Holding all 20 would
  // give about 20.
  expect(most / PICTURE_BYTES).toBeGreaterThan(0.5);
  expect(most / PICTURE_BYTES).toBeLessThan(4);
});
