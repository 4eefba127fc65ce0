/*
 * Drives ProgramHead with a fake storage and a stubbed file time, and checks whether the program
 * on the phone counts as made for a former head. Each test makes one head known, through follow or
 * stored notes, and then reports another. The verdict compares the file's mtimeMs with the time
 * noted at the exchange, so the stubs only need to control time.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeStorage } from '../../contract/fake-storage';
import { ProgramHead } from './program-head';

function createHead(
  statFile: () => Promise<unknown>,
  { instanceId = '', appContext = {}, storage = createFakeStorage() } = {},
): ProgramHead<string> {
  const fileHelper = { statFile };
  const deviceInfo = { snCode: 'SN1' };
  return new ProgramHead({ id: 'Gavro', instanceId, appContext, deviceInfo, storage, fileHelper } as never);
}

test('a program for the old head does not count as one for the new head while the phone is slow to answer', async () => {
  let answer = () => {};
  const statFile = () => new Promise((resolve) => (answer = () => resolve({ mtimeMs: 1 })));
  const head = createHead(statFile);
  await head.follow('10 W');
  const reads = [head.follow('20 W'), head.follow('20 W')];
  const asked = Promise.race(reads).then(() => head.isForAnother('20 W'));
  // One turn answers the request made by the exchange, a later one that of isForAnother, which is
  // sent only after the exchange has ended.
  for (let step = 0; step < 3; step++) {
    await new Promise((resolve) => setTimeout(resolve));
    answer();
  }
  expect(await asked).toBe(true);
});

test('a program for one machine’s head does not fit another machine with a stronger head, until it is written anew', async () => {
  const appContext = { instanceId: '' };
  const file = { mtimeMs: 1 };
  const storage = createFakeStorage();
  const headOf = (instanceId: string) => createHead(async () => file, { instanceId, appContext, storage });
  const [a, b] = [headOf('a'), headOf('b')];
  const turnTo = (instanceId: string) => {
    appContext.instanceId = instanceId;
    return instanceId === 'a' ? a.follow('10 W') : b.follow('40 W');
  };
  await turnTo('a');
  // This machine is connected in the background.
  await b.follow('40 W');
  expect(await a.isForAnother('10 W')).toBe(false);
  await turnTo('b');
  expect(await b.isForAnother('40 W')).toBe(true);
  // The file still has time 1, which is already noted with 10 W, so switching back must not
  // replace that head.
  await turnTo('a');
  expect(await a.isForAnother('10 W')).toBe(false);
  await turnTo('b');
  file.mtimeMs++;
  expect(await b.isForAnother('40 W')).toBe(false);
  await turnTo('a');
  expect(await a.isForAnother('10 W')).toBe(true);
});

test.each([
  { written: 'while the phone is asked for the last one', at: 1005, isForAnother: false },
  { written: 'before the phone’s clock was set back', at: 5000, isForAnother: true },
])('a program that was written $written belongs to the former head: $isForAnother', async (program) => {
  vi.useFakeTimers({ now: 1000 });
  onTestFinished(() => void vi.useRealTimers());
  // The exchange starts at 1000 and is answered at 1010: 1005 lies between and counts as new,
  // while 5000 is still in the future and does not.
  const head = createHead(async () => {
    vi.setSystemTime(1010);
    return { mtimeMs: program.at };
  });
  await head.follow('10 W');
  await head.follow('40 W');
  expect(await head.isForAnother('40 W')).toBe(program.isForAnother);
});

test('a program belongs to the former head, though the phone does not answer when the head is exchanged', async () => {
  const statFile = vi.fn(async () => ({ mtimeMs: 1 }));
  const head = createHead(statFile);
  await head.follow('10 W');
  const lost = new Error('timeout');
  // Both attempts fail, so 10 W stays mounted and isForAnother repeats the exchange, this time
  // with an answer.
  statFile.mockRejectedValueOnce(lost).mockRejectedValueOnce(lost);
  await head.follow('40 W');
  expect(await head.isForAnother('40 W')).toBe(true);
});

test('a program that an older version of the app has left belongs to the head that was mounted then', async () => {
  // Nothing is stored under the model's key, so the notes under the serial number are used.
  const storage = createFakeStorage(new Map([['programHead:SN1', { mounted: '10 W' }]]));
  const head = createHead(async () => ({ mtimeMs: 1 }), { storage });
  expect(await head.isForAnother('40 W')).toBe(true);
});
