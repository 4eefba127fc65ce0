/*
 * Checks what the machine is sent after a start, an upload or a frame has ended without an answer,
 * so that nobody knows whether it was carried out. Most tests share one pattern: report a state,
 * let the order fail, report what the machine does next, and compare the names collected in heard.
 * Which halt is right depends on what was known before the order: a job that was paused or may
 * have begun is only paused. UnwantedWorks keeps the records behind this and the halt that belongs
 * to a reported state.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createMachine, never, refusal, settled } from './fake-machine';

// The clock must be fake before a test calls createMachine, or timers set from then on would run
// in real time.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('an order without an answer', () => {
  it.each([
    ['IDLE', 'stop'],
    ['PAUSE_PROCESS', 'pause'],
  ])(
    'that was given at %s is followed by a %s, and by another one if the job starts late',
    async (state, undo) => {
      const { delivery, heard, hear, pass, report } = createMachine({ tellsState: true });
      report(state, 'T1');
      const lost = () => Promise.reject(new Error('timeout'));
      expect(await settled(delivery.start(hear('start', lost)))).toMatch('may still start');
      await pass();
      expect(heard).toEqual(['start', undo]);
      // The check follows without any pass, so the second halt must be sent within the report
      // itself. For START_PROCESS the table of halts gives 'stop' to a record with undo 'stop',
      // and 'pause' to one with 'pause' or 'revoke'.
      report('START_PROCESS', 'T1');
      expect(heard).toEqual(['start', undo, undo]);
    },
  );

  it('is taken back as soon as the machine names the job that waits for it', async () => {
    const { delivery, heard, hear, order, pass, report } = createMachine({ tellsState: true });
    const job = order();
    await pass();
    job.answer();
    await job.ended;
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await pass();
    // Emptied in place, as later orders are added to this same array. What was heard up to here
    // must not count in the exact comparison below.
    heard.length = 0;
    report('BEFORE_START', 'T1');
    expect(heard).toEqual(['stop']);
  });

  it('pauses a job that goes on a minute later, but only once: the second time, somebody at the machine wants it', async () => {
    const { delivery, heard, hear, pass, report } = createMachine({ tellsState: true });
    report('PAUSE_PROCESS', 'T1');
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    // A record that is matched by its task counts for 600 000 ms, so it is still in force after 60
    // 000. Matched without a task, it would have run out by now.
    await pass(60_000);
    heard.length = 0;
    // With undo 'pause', HEAT_STARTED has no entry in the table, and the first START_PROCESS sends
    // the pause. That ends the record, so the second START_PROCESS finds nothing to halt.
    for (const state of ['HEAT_STARTED', 'START_PROCESS', 'PAUSE_PROCESS', 'START_PROCESS']) {
      report(state, 'T1');
      await pass(1000);
    }
    expect(heard).toEqual(['pause']);
  });

  it.each([
    ['continues a paused job', 'PAUSE_PROCESS', 'PAUSE_PROCESS'],
    ['was seen to begin a job', 'BEFORE_START', 'START_PROCESS'],
    ['has begun a job unnoticed', 'BEFORE_START', 'BEFORE_START'],
  ])('%s, which is only paused, though the link was lost with the answer', async (_, before, told) => {
    const { ext, delivery, heard, hear, pass, report } = createMachine();
    report(before, 'T1');
    // Not awaited yet: this start gets no answer, and it is the lost link below that settles it.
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

  it('does not stop a job that has begun unnoticed and that the user continues', async () => {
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
    'does not stop a job that may have begun unnoticed since the machine reported "%s"',
    async (state) => {
      const { delivery, heard, hear, pass, report } = createMachine();
      report(state, 'T1');
      await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
      await pass();
      // In the first test the same IDLE leads to a stop, but there the machine is created with
      // tellsState. Here the job may be running unnoticed, and a paused job can still be
      // continued, a stopped one cannot.
      expect(heard).toEqual(['start', 'pause']);
    },
  );

  it('pauses the job that it has started, and does not stop it, though the user’s pause got no answer either', async () => {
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

  it('stops a job that goes on after an answered cancel, and does not only pause it', async () => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('PAUSE_PROCESS', 'T1');
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    // The lost start leaves a record that would only pause T1, since T1 was paused before. The
    // answered cancel has to raise that to 'stop', or START_PROCESS would send a 'pause'.
    await settled(delivery.cancel());
    heard.length = 0;
    report('START_PROCESS', 'T1');
    await pass();
    expect(heard).toEqual(['stop']);
  });

  it('does not stop the next job, whose state may be reported before its name', async () => {
    const { delivery, heard, hear, order, pass, report } = createMachine();
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await pass();
    order('T2');
    await pass();
    heard.length = 0;
    // A report without a task can fit the record of any job for 60 000 ms, unless that record was
    // replaced. So this is the moment at which T2 could be mistaken for the job of the lost start.
    report('BEFORE_START');
    report('BEFORE_START', 'T2');
    expect(heard).toEqual([]);
  });

  it('pauses the job that runs already, and does not stop it', async () => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('START_PROCESS', 'T1');
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await pass();
    expect(heard).toContain('pause');
    expect(heard).not.toContain('stop');
  });

  it('pauses the job that it has started all the same, and does not stop it', async () => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('BEFORE_START', 'T1');
    // The job begins while its start is still under way, and only then is the answer lost. Going
    // by the BEFORE_START from before the order would be wrong here.
    const start = async () => {
      report('START_PROCESS', 'T1');
      throw new Error('timeout');
    };
    await settled(delivery.start(hear('start', start)));
    await pass();
    expect(heard).toContain('pause');
    expect(heard).not.toContain('stop');
  });

  it('has the started frame stopped, though the machine refuses that at first', async () => {
    // Holds one refusal: the first stop takes it out and fails, the second finds the list empty
    // and succeeds. Hence two stops, and no third within the 10 seconds.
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

  it.each(['job', 'frame'])('does not stop what another phone has begun since: a %s', async (kind) => {
    const { delivery, heard, pass, report } = createMachine();
    // The other phone's job shows up before the order fails. A job record for T1 doesn't match
    // that task. A frame record has no task to compare, but it asks for a stop only while the
    // machine is framing.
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

  it('no longer stops its job once that is ordered again', async () => {
    const { heard, order, pass, report } = createMachine();
    const first = order();
    await pass();
    first.fail(new Error('timeout'));
    await first.ended;
    await pass();
    // This order stays unanswered, so the old record isn't removed but only waits, marked with
    // orderedBy. Such a record is left out when the machine's reports are judged, so START_PROCESS
    // sends nothing.
    order();
    await pass();
    heard.length = 0;
    report('START_PROCESS', 'T1');
    expect(heard).toEqual([]);
  });
});
