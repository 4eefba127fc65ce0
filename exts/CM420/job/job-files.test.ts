/*
 * Checks that an inkjet head takes a job whose types still name a laser only if the print file is
 * the later one.
 */
import { expect, test } from 'vitest';
import { succeeds } from '@/common/timing';
import type { Cm420Ext } from '../device/cm420-ext';
import { assertJobForHead, JobFile } from './job-files';

const MINUTE = 60_000;

/** Ages in minutes. A negative age means that the phone's clock was set back after the file was written. */
test.each([
  ['behind a laser job', true, { laser: 5, print: 1 }],
  ['behind a laser job, with the clock set back between them', true, { laser: -55, print: 1 }],
  ['ahead of a laser job', false, { laser: 1, print: 5 }],
  ['ahead of a laser job, with the clock set back between them', false, { laser: 1, print: -50 }],
  ['ahead of a laser job, with the clock set back since', false, { laser: -55, print: -50 }],
])('a print that was made %s is taken: %s', async (_, isTaken, { laser, print }) => {
  // An age of -55 gives a file time 55 minutes ahead of now. Beside a print of age 1, that means
  // the clock was set back in between, so the print is later.
  const ages = { [`task/${JobFile.program}`]: laser, [`task/${JobFile.print}`]: print };
  const statFile = async (path: string) => ({ mtimeMs: Date.now() - ages[path]! * MINUTE });
  const deviceInfo = { laserHeadInfo: { type: 'PRINT_INK' } };
  // Only laser types make the check compare the files; with an empty list every case would pass.
  const ext = { deviceInfo, taskProcessingTypes: ['BITMAP_ENGRAVING'], fileHelper: { statFile } };
  expect(await succeeds(assertJobForHead(ext as unknown as Cm420Ext))).toBe(isTaken);
});
