/*
 * Lets two machines share one disk in memory and checks that each keeps its own program and
 * design. Generators write to the common paths through the real queue, and `find` then looks up
 * what a machine would send. Write times decide whether a program came from a preparation or from
 * elsewhere, so the fake disk gives every write a new one.
 */
import { expect, test } from 'vitest';
import type { GenerateResult } from '@/gcode/context';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import { OwnPrograms } from './own-programs';

const { gcodePath, borderPath } = GcodeFileLayout;

/** Two machines on one phone. */
function createPrograms() {
  const disk = new Map<string, { text: string; mtimeMs: number }>();
  let now = 0;
  // A counter instead of the clock, as two writes within one millisecond would look like the same
  // program.
  const write = (path: string, text: string) => void disk.set(path, { text, mtimeMs: ++now });
  const fileHelper = {
    exists: async (path: string) => disk.has(path),
    copy: async (source: string, target: string) => write(target, disk.get(source)!.text),
    emptyAppDirSync: async (path: string) => disk.delete(path),
    statFile: async (path: string) => disk.get(`/app/${path}`),
  };
  const machines = ['A', 'B'].map((snCode) => {
    const ext = {
      id: 'SabloMax',
      appDataPath: '/app',
      fileHelper,
      deviceInfo: { snCode, currentStatus: '' },
    };
    return { ext, programs: new OwnPrograms(ext as never) };
  });
  const [{ ext, programs: a }, { programs: b }] = machines as [(typeof machines)[0], (typeof machines)[0]];
  // Queues itself, as `generate` expects, so its write falls between the clearing and the keeping.
  // The text doubles as `processMode`, which tells the designs apart.
  const make = (text: string, path: string = gcodePath) =>
    prepareExclusively(async () => {
      write(`/app/${path}`, text);
      const dataParser = { processMode: text, elementsData: [] };
      return { code: 0, dataParser } as unknown as GenerateResult;
    });
  const textOf = async (programs: OwnPrograms) => disk.get((await programs.find(gcodePath)) ?? '')?.text;
  return { a, b, info: ext.deviceInfo, make, textOf, write };
}

test('a machine keeps its program when that of another one is made at the same time', async () => {
  const { a, b, make, textOf } = createPrograms();
  await Promise.all([a.generate(false, () => make('of A')), b.generate(false, () => make('of B'))]);
  expect([await textOf(a), await textOf(b)]).toEqual(['of A', 'of B']);
});

test('a program that was put there by hand is taken by whoever asks', async () => {
  const { a, b, make, textOf, write } = createPrograms();
  await a.generate(false, () => make('of A'));
  write(`/app/${gcodePath}`, 'by hand');
  expect([await textOf(a), await textOf(b)]).toEqual(['by hand', 'by hand']);
  // `find` has dropped the design on seeing an unknown write time, so the texts must be asked for
  // first.
  expect(a.design).toBeUndefined();
});

test('after a failed preparation the machine has no program, not even half a one', async () => {
  const { a, b, make, textOf } = createPrograms();
  await b.generate(false, () => make('of B'));
  await a.generate(false, () => make('old'));
  const failing = async () => {
    await make('half');
    throw new Error('no more');
  };
  await expect(a.generate(false, failing)).rejects.toThrow('no more');
  // The half program still lies at the common path. `clear` has marked its write time as prepared,
  // so `find` doesn't give it to B as if put there by hand. A's own copy, `old`, is deleted.
  expect([await textOf(a), await textOf(b)]).toEqual([undefined, 'of B']);
});

test('a job keeps its design when other frames and jobs are made', async () => {
  const { a, info, make } = createPrograms();
  await a.generate(false, () => make('first job'));
  await a.generate(true, () => make('frame', borderPath));
  // The frame has replaced `dataParser`, but `keep` takes a design for `gcodePath` alone.
  expect(a.design?.processMode).toBe('first job');
  a.noteSent();
  await a.generate(false, () => make('second job'));
  info.currentStatus = 'BEFORE_START';
  expect(a.design?.processMode).toBe('first job');
  info.currentStatus = 'IDLE';
  expect(a.design?.processMode).toBe('second job');
});
