import { expect, test } from 'vitest';
import { createFakeUvPrinter } from '../fake-printer';
import { CalibrationFailure, LID_KEY } from './failures';
import { runToEnd } from './run-alone';

test.each([
  ['an extension that is given up', new Error('the extension is gone'), 'CANCELLED'],
  ['a danger', new CalibrationFailure(LID_KEY, 'the lid is open'), LID_KEY],
])('a run ended by %s does not count as an unknown failure', async (_, reason, code) => {
  const { ext } = createFakeUvPrinter();
  const end = runToEnd(
    ext,
    'test',
    async (signal) => {
      ext.runs.cancel(reason);
      signal.throwIfAborted();
    },
    { codeOf: () => 'UNKNOWN' },
  );
  expect(await end).toEqual({ success: false, code });
});
