import { expect, test, vi } from 'vitest';
import { packJob } from './job-package';

test.each([
  ['with its picture', async () => undefined, ['preview.jpg']],
  ['without a picture that the phone can not write', () => Promise.reject(new Error('not written')), []],
])('a job is packed %s', async (_name, copyFileToNewFile, pictures) => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  const done = async () => true;
  const createTarFile = vi.fn(done);
  const fileHelper = { exists: done, copy: done, writeData: done, removeSync: done };
  const ext = {
    appDataPath: '/data',
    config: {},
    lightUsed: { blue: true },
    axisUsed: {},
    processingMode: 'LASER_PLANE',
    fileHelper: { ...fileHelper, copyFileToNewFile, createTarFile },
  };
  await packJob(ext as never, console, { folder: 'task/' } as never, 5);
  const members = [...pictures, 'border.gcode', 'motion.gcode', 'description.json'];
  expect(createTarFile).toHaveBeenCalledWith(members, 'task/tar/', expect.anything());
});
