import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createMachine, never, refusal, settled } from './fake-machine';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('an order without an answer', () => {
  it.each([
    ['IDLE', 'stop'],
    ['PAUSE_PROCESS', 'pause'],
  ])('that was given at %s is followed by a %s, and so is its late start', async (state, undo) => {
    const { delivery, heard, hear, pass, report } = createMachine({ tellsState: true });
    report(state, 'T1');
    const lost = () => Promise.reject(new Error('timeout'));
    expect(await settled(delivery.start(hear('start', lost)))).toMatch('may still start');
    await pass();
    expect(heard).toEqual(['start', undo]);
    report('START_PROCESS', 'T1');
    expect(heard).toEqual(['start', undo, undo]);
  });

  it('is taken back where the machine names the job that waits for it only behind the tap', async () => {
    const { delivery, heard, hear, order, pass, report } = createMachine({ tellsState: true });
    const job = order();
    await pass();
    job.answer();
    await job.ended;
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await pass();
    heard.length = 0;
    report('BEFORE_START', 'T1');
    expect(heard).toEqual(['stop']);
  });

  it('has a job that goes on a minute later paused, but only once: then somebody at the machine wants it', async () => {
    const { delivery, heard, hear, pass, report } = createMachine({ tellsState: true });
    report('PAUSE_PROCESS', 'T1');
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await pass(60_000);
    heard.length = 0;
    for (const state of ['START_PROCESS', 'PAUSE_PROCESS', 'START_PROCESS']) {
      report(state, 'T1');
      await pass(1000);
    }
    expect(heard).toEqual(['pause']);
  });

  it.each([
    ['goes on with a paused job', 'PAUSE_PROCESS', 'PAUSE_PROCESS'],
    ['was seen to begin a job', 'BEFORE_START', 'START_PROCESS'],
    ['has begun a job unseen', 'BEFORE_START', 'BEFORE_START'],
  ])('%s: that is only paused, though the link was lost with the answer', async (_, before, told) => {
    const { ext, delivery, heard, hear, pass, report } = createMachine();
    report(before, 'T1');
    const started = settled(delivery.start(hear('start', never)));
    await pass();
    report(told, 'T1');
    ext.emit('disconnect');
    ext.connected = false;
    report('DISCONNECT', 'T1');
    expect(await started).toMatch('may still start');
    await pass();
    ext.connected = true;
    heard.length = 0;
    report('START_PROCESS', 'T1');
    await pass(3000);
    expect(heard).toContain('pause');
    expect(heard).not.toContain('stop');
  });

  it('costs no job that has begun unheard, and that its user goes on with', async () => {
    const { delivery, heard, hear, order, pass, report } = createMachine({
      stop: () => Promise.reject(new Error('timeout')),
    });
    report('IDLE');
    const job = order();
    await pass();
    job.fail(new Error('timeout'));
    expect(await job.ended).toMatch('may still start');
    report('START_PROCESS', 'T1');
    await pass(3000);
    report('PAUSE_PROCESS', 'T1');
    expect(await settled(delivery.start(hear('start')))).toBe('done');
    expect(heard).not.toContain('stop');
  });

  it.each(['IDLE', 'BEFORE_START'])(
    'does not ruin what may have begun unheard since the machine told "%s"',
    async (state) => {
      const { delivery, heard, hear, pass, report } = createMachine();
      report(state, 'T1');
      await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
      await pass();
      expect(heard).toEqual(['start', 'pause']);
    },
  );

  it('leaves an upload paused that has begun, though the pause got no answer either', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    const job = order();
    await pass();
    report('START_PROCESS', 'T1');
    const paused = settled(delivery.pause());
    report('PAUSE_PROCESS', 'T1');
    await pass(12_000);
    job.fail(new Error('timeout'));
    expect(await Promise.all([paused, job.ended])).toEqual(Array(2).fill(expect.stringMatching('may still')));
    report('START_PROCESS', 'T1');
    await pass(3000);
    expect(heard).toContain('pause');
    expect(heard).not.toContain('stop');
  });

  it('is stopped when it goes on behind an answered cancel, and not only paused', async () => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('PAUSE_PROCESS', 'T1');
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await settled(delivery.cancel());
    heard.length = 0;
    report('START_PROCESS', 'T1');
    await pass();
    expect(heard).toEqual(['stop']);
  });

  it('does not cost the next job, whose state may come ahead of its task', async () => {
    const { delivery, heard, hear, order, pass, report } = createMachine();
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await pass();
    order('T2');
    await pass();
    heard.length = 0;
    report('BEFORE_START');
    report('BEFORE_START', 'T2');
    expect(heard).toEqual([]);
  });

  it('does not cost the job that runs already', async () => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('START_PROCESS', 'T1');
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await pass();
    expect(heard).toContain('pause');
    expect(heard).not.toContain('stop');
  });

  it('holds the job that it has started all the same, and does not ruin it', async () => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('BEFORE_START', 'T1');
    const start = async () => {
      report('START_PROCESS', 'T1');
      throw new Error('timeout');
    };
    await settled(delivery.start(hear('start', start)));
    await pass();
    expect(heard).toContain('pause');
    expect(heard).not.toContain('stop');
  });

  it('is followed by the end of the frame that has begun, though the machine refuses that at first', async () => {
    const refusals = [refusal];
    const stop = async () => {
      if (refusals.length) throw refusals.pop();
    };
    const { ext, delivery, heard, pass, report } = createMachine({ stop });
    ext.deviceInfo = { connected: true };
    const frame = async () => {
      report('FRAME_WORKING');
      throw new Error('timeout');
    };
    expect(await settled(delivery.orderFrame(delivery.beginFrame(), frame))).toMatch('may still');
    await pass(10_000);
    expect(heard).toEqual(['stop', 'stop']);
  });

  it.each(['job', 'frame'])('leaves the job alone that another phone has begun since: a %s', async (kind) => {
    const { delivery, heard, pass, report } = createMachine();
    const lost = async () => {
      report('START_PROCESS', 'of another phone');
      throw new Error('timeout');
    };
    const ended =
      kind === 'job'
        ? delivery.orderJob(delivery.beginJob(), 'T1', lost)
        : delivery.orderFrame(delivery.beginFrame(), lost);
    expect(await settled(ended)).toMatch('may still');
    await pass(5000);
    expect(heard).toEqual([]);
  });

  it('is wanted again with the next order for its task', async () => {
    const { heard, order, pass, report } = createMachine();
    const first = order();
    await pass();
    first.fail(new Error('timeout'));
    await first.ended;
    await pass();
    order();
    await pass();
    heard.length = 0;
    report('START_PROCESS', 'T1');
    expect(heard).toEqual([]);
  });
});
