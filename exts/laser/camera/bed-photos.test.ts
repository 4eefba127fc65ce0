import { expect, test, vi } from 'vitest';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';

useFakePage();

test('a job that begins during a photo keeps the power of its laser', async () => {
  const powers: unknown[] = [];
  const controlLaserHead = ({ data }: { data: { value: number } }) => powers.push(data.value);
  const ext = createFakeLaser(SabloMaxExt, { apis: { controlLaserHead } });
  vi.spyOn(ext.camera, 'takeSmartPaperPhoto').mockImplementation(async () => {
    ext.deviceInfo = { currentStatus: 'START_PROCESS' };
    return new Blob();
  });
  await ext.camera.onlyGetBgImg().catch(() => undefined);
  expect(powers).toEqual([0]);
});
