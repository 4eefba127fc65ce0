/*
 * Checks how a job's program is found and read, and how its preheat line is recognised, with small
 * stubs in place of the machine and the file service.
 */
import { expect, test, vi } from 'vitest';
import type { Lr310Ext } from '../device/lr310-ext';
import { needsPreheat, readJob } from './gcode-text';

/** The programs are read in pieces of this many bytes. */
const PIECE = 2 ** 20;

test.each([
  ['G22', true],
  [' G22\t', true],
  ['G220', false],
  ['G1X1 G22', false],
])('a program with the line "%s" between two pieces warms the laser: %s', async (line, isWarmed) => {
  for (const cut of [1, line.length - 1, line.length]) {
    // The text ahead is PIECE - cut bytes long (5 + spaces + 1), so the first piece ends after
    // `cut` characters of the line. With G22 and a cut of 1, "G" and "22" are read apart.
    const ahead = `G1X1\n${' '.repeat(PIECE - cut - 6)}\n`;
    expect(await needsPreheat(new Blob([ahead, line, '\nG1X2']))).toBe(isWarmed);
  }
});

test('a program that is too large for a message of the phone is sent as the file that it is', async () => {
  const program = new Blob(['G1X1\n']);
  // A read as text never settles, so the test can pass only if the blob is tried first.
  const fileHelper = { readString: () => new Promise(() => {}), readBlob: async () => program };
  const ext = { fileHelper, appDataPath: '/AppData', logInfo: vi.fn(), logError: vi.fn() };
  expect(await readJob(ext as unknown as Lr310Ext, '/AppData/photo.txt')).toBe(program);
});

test.each([
  ['an iPhone', '/var/Application/Documents', '/private/var/Application/Documents/task/gcode.txt'],
  ['Android', 'localhost//data/user/0/app', '/data/user/0/app/task/gcode.txt'],
])(
  'whatever %s calls the usual place, the program of another machine is not taken there',
  async (_, appDataPath, path) => {
    // Each blob holds the path it was read from, so its text shows which place was used.
    const fileHelper = { readBlob: async (read: string) => new Blob([read]) };
    const programs = { take: async () => ({ folder: 'own/' }) };
    const program = await readJob({ appDataPath, fileHelper, programs } as unknown as Lr310Ext, path);
    expect(await program?.text()).toBe('own/gcode.txt');
  },
);
