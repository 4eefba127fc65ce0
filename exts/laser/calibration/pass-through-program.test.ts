/*
 * Checks that PassThroughProgram gives each laser a program with its own power, although they
 * write to the same paths on one phone. The fake phone keeps its files in a map, and the fake kit
 * copies the manifest it finds into the program, so the test can read the power back from the
 * result.
 */
import { expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { PassThroughProgram } from './pass-through-program';

const HOME = '/data';

/** As on a phone: the file service reads and writes in the app's folder, but removes files only by their full path. */
function createPhone() {
  const files = new Map<string, string>();
  const placed = (path: string) => (path.startsWith(HOME) ? path : `${HOME}/${path}`);
  const fileHelper = {
    exists: async (path: string) => files.has(placed(path)),
    readGcode: async (path: string) => files.get(placed(path)),
    removeSync: async (path: string) => files.delete(path),
    writeData: async (path: string, data: string) => files.set(placed(path), data),
  };
  const zqm = {
    async genBorderGCode({ inputDir, outputFile, manifestName }: Record<string, string>) {
      // The manifest is read only after this wait, which gives the other laser time to overwrite
      // it if the runs overlap.
      await sleep(0);
      files.set(placed(outputFile!), `G1 X1\n${files.get(placed(inputDir! + manifestName))}`);
    },
    genGCode: async () => ({ code: 1 }),
  };
  const trace = (largeWalkBorderPower: number) => {
    const logger = { info: vi.fn(), error: vi.fn() };
    const deviceInfo = { largeWalkBorderPower };
    const laser = { subType: '001', appDataPath: HOME, snResourcePath: {}, deviceInfo, fileHelper, zqm };
    return new PassThroughProgram(laser as never, logger as never).ensure();
  };
  return { zqm, trace };
}

test('two lasers that are aligned at the same time trace their crosses with their own powers', async () => {
  const { trace } = createPhone();
  const programs = await Promise.all([90, 110].map(trace));
  expect(programs.map((program) => /"power": ?(\d+)/.exec(program)?.[1])).toEqual(['90', '110']);
});

test('a laser does not trace the cross of another one when the phone can not write its own', async () => {
  const { zqm, trace } = createPhone();
  await trace(90);
  // The kit now succeeds without writing, so the program made for 90 would be read again if it
  // were still there.
  vi.spyOn(zqm, 'genBorderGCode').mockResolvedValue();
  await expect(trace(110)).rejects.toMatchObject({ code: expect.any(String) });
});
