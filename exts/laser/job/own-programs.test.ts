/*
 * Checks that OwnPrograms keeps the programs of two machines apart, although both are made at the
 * same path. A Map stands for the disk that the two share. Programs are made through generate and
 * looked up through find, and the texts on the disk show whose program each machine gets.
 */
import { expect, test } from 'vitest';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { OwnPrograms } from './own-programs';

const { gcodePath } = GcodeFileLayout;

/** Two machines on one phone. */
function createPrograms() {
  const disk = new Map<string, { text: string; mtimeMs: number }>();
  // Counts writes instead of telling the time, so that each file is newer than the one before,
  // even within the same millisecond.
  let now = 0;
  const write = (path: string, text: string) => void disk.set(path, { text, mtimeMs: ++now });
  const fileHelper = {
    exists: async (path: string) => disk.has(path),
    copy: async (source: string, target: string) => write(target, disk.get(source)!.text),
    emptyAppDirSync: async (path: string) => disk.delete(path),
    statFile: async (path: string) => disk.get(`/app/${path}`),
  };
  // The machines differ only in their tarDir. The app folder, and with it the path where programs
  // are made, is common to both.
  const [a, b] = ['A', 'B'].map((sn) => {
    const snResourcePath = { tarDir: `${sn}/tar/` };
    return new OwnPrograms({ appDataPath: '/app', fileHelper, snResourcePath } as unknown as SabloMaxDevice);
  });
  const make = (text: string) => prepareExclusively(async () => write(`/app/${gcodePath}`, text));
  // Undefined when the machine has no program.
  const textOf = async (programs: OwnPrograms) => disk.get((await programs.find(gcodePath)) ?? '')?.text;
  return { a: a!, b: b!, make, textOf, write };
}

test('a machine keeps its program when that of another one is made at the same time', async () => {
  const { a, b, make, textOf } = createPrograms();
  // Both write to the same path, so the later one replaces the earlier there. Each machine must
  // have its own by then.
  await Promise.all([
    a.generate([gcodePath], () => make('of A')),
    b.generate([gcodePath], () => make('of B')),
  ]);
  expect([await textOf(a), await textOf(b)]).toEqual(['of A', 'of B']);
});

test('a program that was put there by hand is taken by whoever asks', async () => {
  const { a, b, make, textOf, write } = createPrograms();
  await a.generate([gcodePath], () => make('of A'));
  // Written past generate and later than the program of A, so it belongs to no machine. B gets it
  // too, though it never made one.
  write(`/app/${gcodePath}`, 'by hand');
  expect([await textOf(a), await textOf(b)]).toEqual(['by hand', 'by hand']);
});

test('after a failed preparation the machine has no program, not even half a one', async () => {
  const { a, b, make, textOf } = createPrograms();
  await b.generate([gcodePath], () => make('of B'));
  // Made after that of B, so the common path holds the program of A when the next preparation
  // fails.
  await a.generate([gcodePath], () => make('old'));
  const failing = async () => {
    // The half program is on the disk before the error comes. Neither it nor the old one may be
    // found for A afterwards, while B keeps its own.
    await make('half');
    throw new Error('no more');
  };
  await expect(a.generate([gcodePath], failing)).rejects.toThrow('no more');
  expect([await textOf(a), await textOf(b)]).toEqual([undefined, 'of B']);
});
