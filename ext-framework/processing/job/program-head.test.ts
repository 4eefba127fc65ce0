import { expect, test } from 'vitest';
import { ProgramHead } from './program-head';

test('nobody who reads the new head takes the program for its own while the phone is slow', async () => {
  let answer = () => {};
  const statFile = () => new Promise((resolve) => (answer = () => resolve({ mtimeMs: 1 })));
  const head = new ProgramHead<string>({
    deviceInfo: {},
    fileHelper: { statFile },
    storage: { get: () => undefined, set() {} },
  } as never);
  await head.follow('10 W');
  const reads = [head.follow('20 W'), head.follow('20 W')];
  const asked = Promise.race(reads).then(() => head.isForAnother('20 W'));
  for (let step = 0; step < 3; step++) {
    await new Promise((resolve) => setTimeout(resolve));
    answer();
  }
  expect(await asked).toBe(true);
});
