import { expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { PassThroughProgram } from './pass-through-program';

test('two lasers that are aligned at the same time trace their crosses with their own powers', async () => {
  const files = new Map<string, string>();
  const fileHelper = {
    exists: async (path: string) => files.has(path),
    readGcode: async (path: string) => files.get(path),
    removeSync: async (path: string) => files.delete(path),
    writeData: async (path: string, data: string) => files.set(path, data),
  };
  const zqm = {
    async genBorderGCode({ inputDir, outputFile, manifestName }: Record<string, string>) {
      await sleep(0);
      files.set(outputFile!, `G1 X1\n${files.get(inputDir! + manifestName)}`);
    },
  };
  const logger = { info: vi.fn(), error: vi.fn() };
  const programs = [90, 110].map((largeWalkBorderPower) => {
    const deviceInfo = { largeWalkBorderPower };
    const laser = { subType: '001', appDataPath: '', snResourcePath: {}, deviceInfo, fileHelper, zqm };
    return new PassThroughProgram(laser as never, logger as never).ensure();
  });
  const [first, second] = await Promise.all(programs);
  expect([first, second].map((program) => /"power": ?(\d+)/.exec(program!)?.[1])).toEqual(['90', '110']);
});
