/*
 * Checks the command channel against a fake machine: how commands and answers are framed, in which
 * order commands run, and when an answer is shared, reused or dropped. createChannel gives each
 * test a new channel with its own queue, cache and clock, so nothing carries over between tests.
 * The numbered replies tell which request an answer came from, which is how a reused answer is
 * told from a new one. Pauses end at once on the fake clock.
 */
import { expect, test, vi } from 'vitest';
import { toBase64 } from '@/common/byte-text';
import type { DeviceRequest } from '../../contract/device-api';
import { createFakeClock } from '../fake-clock';
import { CommandChannel, type CommandExt } from './command-channel';
import { buildAccessoryFrame, dongleRoute, frameOfCommand, purifierRoute } from './frame';

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');

/** Each request waits until the test gives its answer. Without one, the accessory answers with the number of the request. */
function createChannel({ link = 'lan', config = {} }: { link?: 'lan' | 'cloud'; config?: object } = {}) {
  const sent: string[] = [];
  const answers: (() => unknown)[] = [];
  const send = vi.fn(async ({ data }: DeviceRequest) => {
    const { data_b64 } = data as { data_b64: string };
    // Cuts the command out of its frame: 6 bytes go at the front (start and the five of the
    // route), 3 at the end (line feed, checksum and end).
    sent.push(Buffer.from(data_b64, 'base64').subarray(6, -3).toString());
    const count = sent.length;
    // Prepared answers are used up in order. One that throws makes the request fail, because send
    // is async.
    return answers.shift()?.() ?? reply(`reply ${count}`);
  });
  const control = vi.fn(async () => ({ result: 'ok M9098 1,AA' }) as object);
  const ext = {
    apis: { setAccessoryInfo: send, controlAccessoryViaPlatform: control },
    config,
    connector: { isCloudConnected: true, isLocalConnected: link === 'lan' },
    logInfo() {},
    logError() {},
  };
  const clock = createFakeClock();
  const channel = new CommandChannel(ext as unknown as CommandExt, clock);
  const read = (command = 'M9098') => channel.readAccessoryCommand(command, dongleRoute);
  const write = (command: string) => channel.writeAccessoryCommand(command, dongleRoute);
  const outdate = () => channel.clearAccessoryReadCache();
  return { sent, answers, send, control, clock, read, write, outdate };
}

/**
 * Five zero bytes stand in for the route, which the channel skips in an answer without comparing
 * it.
 */
const reply = (text: string) => ({
  data_b64: toBase64(buildAccessoryFrame(Buffer.from([0, 0, 0, 0, 0, ...Buffer.from(text)]))),
});

test('a command travels in its frame', () => {
  // Start f0, five route bytes, "M9033" with a line feed, checksum, end f7. The body adds up to
  // 575, and its lowest seven bits give 63, or 3f.
  expect(hex(frameOfCommand('M9033', purifierRoute))).toBe('f045736001004d393033330a3ff7');
});

/**
 * Overwrites the first byte of the text, the "O", and leaves the checksum as it was, so the two no
 * longer match.
 */
const damaged = Buffer.from(reply('OK').data_b64, 'base64').fill(1, 6, 7).toString('base64');

// Only a whole first word counts as an echo: "M90981" begins with M9098 but goes on without a
// space, so it stays. The accented letter takes two bytes in UTF-8 and comes back as two
// characters.
test.each([
  ['with its echo', reply('M9098 1,AA\n'), '1,AA'],
  ['without an echo, in letters of the command', reply('98M'), '98M'],
  ['with a longer word', reply('M90981'), 'M90981'],
  ['as a mere echo', reply('M9098\n'), ''],
  ['with bytes that are no text', reply('\u00e9'), '\u00c3\u00a9'],
  ['damaged', { data_b64: damaged }, ''],
  ['without a frame', { error: 1 }, ''],
])('an answer %s is read', async (_, answer, text) => {
  const { answers, read } = createChannel();
  answers.push(() => answer);
  expect(await read()).toBe(text);
});

test('the accessory platform takes the bare command', async () => {
  const { control, read } = createChannel({ config: { useAccessoryPlatformApi: true } });
  // Only the word itself is taken out of "ok M9098 1,AA", so the spaces on both its sides remain.
  expect(await read()).toBe('ok  1,AA');
  // 71 is 0x47, the first byte of the dongle's route.
  expect(control).toHaveBeenCalledWith({ params: { id: 71 }, data: { command: 'M9098' } });
});

test('one command runs at a time, and writes go before the reads that wait', async () => {
  const { sent, read, write } = createChannel();
  await Promise.all([read('r1'), read('r2'), read('r3'), write('w1'), write('w2')]);
  // r1 was already running when the writes came, so they overtake only r2 and r3.
  expect(sent).toEqual(['r1', 'w1', 'w2', 'r2', 'r3']);
});

test('equal reads share one answer, and a failure ends with them', async () => {
  const { sent, answers, read } = createChannel();
  answers.push(() => {
    throw new Error('lost');
  });
  expect(await Promise.allSettled([read(), read()])).toMatchObject([
    { status: 'rejected' },
    { status: 'rejected' },
  ]);
  // The failed read has left the list of running ones, so this pair sends request 2 instead of
  // getting the old error again.
  expect(await Promise.all([read(), read()])).toEqual(['reply 2', 'reply 2']);
  expect(await read()).toBe('reply 3');
  expect(sent).toHaveLength(3);
});

test.each(['lan', 'cloud'] as const)(
  'over the %s, a question after a change gets no answer from before that change',
  async (link) => {
    const { read, outdate } = createChannel({ link });
    const before = read();
    outdate();
    // The first read still gets its own answer, but it must neither be shared with the second nor
    // be stored for later.
    expect(await Promise.all([before, read()])).toEqual(['reply 1', 'reply 2']);
  },
);

test('through the cloud alone an answer is reused for six seconds, but not after a write', async () => {
  const { answers, clock, read, write } = createChannel({ link: 'cloud' });
  answers.push(() => reply(''));
  // An empty answer is not stored, so the second read sends a request of its own.
  expect([await read(), await read()]).toEqual(['', 'reply 2']);
  await clock.sleep(5000);
  expect(await read()).toBe('reply 2');
  await clock.sleep(2000);
  expect(await read()).toBe('reply 3');
  // Sets the clock back by an hour. The stored answer then seems to come from the future and must
  // not be kept until the clock has caught up.
  clock.nap(-3_600_000);
  expect(await read()).toBe('reply 4');

  // The accessory may have acted, although its answer got lost.
  answers.push(() => Promise.reject(new Error('wsRequest timeout')));
  await expect(write('M9097')).rejects.toThrow('timeout');
  // The failed write was request 5. Reply 4 would still be fresh, but the write has cleared it.
  expect(await read()).toBe('reply 6');
});
