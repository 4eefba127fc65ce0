/*
 * Packs a job with a fake file service and checks the archive's members and the description
 * written for it.
 */
import { expect, test, vi } from 'vitest';
import { packJob } from './job-package';
import { JobUsage } from './job-usage';

const designOf = (processMode: string, processingLightSource: string) => ({
  processMode,
  elementsData: [{ processingParams: { processingLightSource } }],
});

test.each([
  ['with its picture', async () => undefined, ['preview.jpg']],
  ['without a picture that the phone can not write', () => Promise.reject(new Error('not written')), []],
])(
  'a job is packed %s, and described as itself while another one burns',
  async (_, copyFileToNewFile, pictures) => {
    vi.spyOn(console, 'log').mockReturnValue();
    vi.spyOn(console, 'error').mockReturnValue();
    // Every file seems to exist, so the picture can only be missing because its copy failed.
    const done = async () => true;
    const createTarFile = vi.fn(done);
    const writeData = vi.fn(async (_path: string, _content: string) => true);
    const fileHelper = { exists: done, copy: done, writeData, removeSync: done };
    // The machine's own design differs in mode, light and axis, so any value taken from it would
    // show up in the description.
    const machine = {
      config: { usePermissions: { uAxisMode: ['LASER_CYLINDER'], zAxisMode: [] } },
      programs: { design: designOf('LASER_CYLINDER', 'red') },
    };
    const ext = {
      ...machine,
      appDataPath: '/data',
      jobUsage: new JobUsage(machine as never),
      fileHelper: { ...fileHelper, copyFileToNewFile, createTarFile },
    };
    const job = { folder: 'task/', design: designOf('LASER_PLANE', 'blue') };
    await packJob(ext as never, console, job as never, 5);
    const members = [...pictures, 'border.gcode', 'motion.gcode', 'description.json'];
    expect(createTarFile).toHaveBeenCalledWith(members, 'task/tar/', expect.anything());
    // The description is the first file that packJob writes; its second argument is the content.
    // The axis is empty because LASER_PLANE isn't among the uAxisMode entries.
    const description = JSON.parse(writeData.mock.calls[0]![1]);
    expect(description).toMatchObject({ mode: 'LASER_PLANE', light: 'blue', axis: '' });
  },
);
