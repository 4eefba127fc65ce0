import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MiddleCenter } from '../../bridge/hub';
import { createLogger } from '../../bridge/logger';
import { DiskLogger } from './disk-logger';
import { LogClient } from './log-client';

const settle = () => vi.advanceTimersByTimeAsync(0);

/** A phone that stores what it gets, or that answers each write as `answer` does. */
function diskLog(answer = async (_lines: string) => ({ result: true, filePath: '' })) {
  const files: Record<string, string> = {};
  const writer = new DiskLogger(async ({ path }, lines) => {
    const reply = await answer(lines);
    if (reply.result) files[path] = (files[path] ?? '') + lines;
    return { ...reply, filePath: `/AppData/${path}` };
  });
  const stash = (...texts: string[]) => {
    for (const text of texts) writer.stashLogEntry('info', 'device', text);
  };
  return { writer, files, stash, text: () => Object.values(files).join('') };
}

const line = (content: string, time = '2026-03-05 07:08:09.010') => `[${time}][info][device]: ${content} \n`;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 2, 5, 7, 8, 9, 10) });
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(console, 'info').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('folds lines that repeat, and cuts long ones', async () => {
  const { writer, stash, text } = diskLog();
  stash('a', 'a', 'a', 'b', 'a', 'x'.repeat(511), 'y'.repeat(512));
  await writer.flush();
  expect(text()).toBe(
    line('a').replace(' \n', ' +3\n') +
      line('b') +
      line('a') +
      line('x'.repeat(511)) +
      line(`${'y'.repeat(512)}...`),
  );
});

test('writes at the 20th line, and loses nothing that comes while it writes', async () => {
  let release = () => {};
  const { writer, stash, text } = diskLog(async () => {
    await new Promise<void>((resolve) => {
      release = resolve;
    });
    return { result: true, filePath: '' };
  });
  const first = Array.from({ length: 20 }, (_, at) => `line ${at}`);
  stash(...first, 'line 19');
  const flushed = writer.flush();
  release();
  await settle();
  expect(text()).toBe(first.map((it) => line(it)).join(''));
  release();
  await flushed;
  expect(text()).toContain(line('line 19').repeat(2));
});

test('keeps the lines that could not be written for the next time', async () => {
  let result = false;
  const { writer, stash, text } = diskLog(async () => ({ result, filePath: '' }));
  stash('a');
  await writer.flush();
  result = true;
  stash('b');
  await vi.advanceTimersByTimeAsync(100_000);
  expect(text()).toBe(line('a') + line('b'));
});

test('keeps only the latest lines for a phone that takes none', async () => {
  let result = false;
  const { writer, stash, text } = diskLog(async () => ({ result, filePath: '' }));
  stash(...Array.from({ length: 1500 }, (_, at) => `line ${at}`));
  await writer.flush();
  result = true;
  await writer.flush();
  const lines = text().trimEnd().split('\n');
  expect([lines.length, lines[0], lines.at(-1)]).toEqual([
    1000,
    expect.stringContaining('line 500'),
    expect.stringContaining('line 1499'),
  ]);
});

test('begins a new file with the new day, and tells where it lies', async () => {
  const { writer, stash, files } = diskLog();
  await writer.start('device');
  vi.setSystemTime(new Date(2026, 2, 6));
  stash('a');
  await writer.flush();
  expect(files).toEqual({
    'dm_log/2026-03-05-web.log': `\n${line('-----restart-----')}`,
    'dm_log/2026-03-06-web.log': line('a', '2026-03-06 00:00:00.000'),
  });
  expect(writer.filePath).toBe('/AppData/dm_log/2026-03-06-web.log');
});

test('writes the lines of all loggers between start and stop', async () => {
  const page = { addEventListener: vi.fn(), removeEventListener: vi.fn() };
  vi.stubGlobal('window', page);
  const { writer, text } = diskLog();
  const log = new LogClient(new MiddleCenter(), writer);
  const circular: Record<string, unknown> = {};
  circular.self = circular;

  log.emit('info', 'too early');
  log.start('device');
  createLogger('[Test]').error('went wrong', new Error('no link'), { uToken: 'secret' });
  // Extensions are built with their own copy of this module.
  const copy = '../../../common/log?copy';
  const { createTaggedLogger }: typeof import('@/common/log') = await import(copy);
  createTaggedLogger('[Extension]').info('printed');
  log.emit('info', circular);
  await log.stop();
  log.emit('info', 'too late');
  await log.flush();

  expect(text()).toContain(
    '[error][device]: ["[device][Test]","went wrong","Error: no link",{"uToken":"***"}] \n',
  );
  expect(text()).toContain('["[Extension]","printed"]');
  expect(text()).toContain('["stop"]');
  expect(text()).not.toContain('too');
});

test('a phone that takes no lines is not asked again with each of them', async () => {
  const answer = vi.fn(async () => ({ result: false, filePath: '' }));
  const { stash, writer, text } = diskLog(answer);
  for (let at = 0; at < 100; at++) {
    stash(`line ${at}`);
    await settle();
  }
  expect(answer.mock.calls.length).toBeLessThan(5);
  answer.mockResolvedValue({ result: true, filePath: '' });
  await writer.flush();
  expect(text()).toContain('line 0');
  expect(text()).toContain('line 99');
});
