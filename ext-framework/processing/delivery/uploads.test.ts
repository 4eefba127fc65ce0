/*
 * Checks what becomes of uploads that are cancelled, replaced or cut off by a lost connection: how
 * their promise ends, and what the machine and the phone are told. A job is sent either through a
 * plain promise that the test answers by hand, or through a PhoneTransfer, which is told the share
 * sent so far and can be broken off. Orders to the machine and the phone's own stop go into the
 * same heard list, so its order shows which came first. After a cancel the tests often report the
 * job all the same, since a slow machine may still begin it.
 */
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { createMachine, never, refusal, settled } from './fake-machine';
import { PhoneTransfer } from './phone-transfer';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

interface Sending {
  /**
   * From 0 to 1, where 1 means that the phone has sent everything. If it is left out, no progress
   * is reported at all.
   */
  share?: number;
  /**
   * Runs when the transfer is broken off. By default it adds 'phone stops' to the list; tests that
   * compare only the machine's orders pass an empty function.
   */
  onStop?: () => unknown;
}

/** A phone that sends a job, at first up to the given share. The machine never answers. */
function sendByPhone(
  { delivery, hear }: Pick<ReturnType<typeof createMachine>, 'delivery' | 'hear'>,
  { share, onStop = hear('phone stops') }: Sending = {},
) {
  const upload = delivery.beginJob();
  // Set only once transferJob has called back, so tests let some time pass before they use follow.
  let transfer!: PhoneTransfer;
  const sending = delivery.transferJob(upload, 'T1', (onWhole) => {
    transfer = new PhoneTransfer(upload.signal, onWhole);
    transfer.onCancel(onStop);
    if (share) transfer.follow(share);
    return transfer.settle(never());
  });
  // The outcome is caught right away, so an upload that fails before the test awaits it is not an
  // unhandled rejection.
  return { sent: settled(sending), follow: (to: number) => transfer.follow(to) };
}

test.each<[string, (ext: ReturnType<typeof createMachine>['ext']) => void]>([
  ['is lost', (ext) => ext.onDisconnect()],
  ['is lost on the LAN alone', (ext) => ext.onConnectStatusChange(false, true)],
])('a job that is still being packed when its machine %s never begins there', async (_, lose) => {
  const { delivery, ext, heard, hear } = createMachine();
  ext.deviceInfo = { localConnected: true };
  const upload = delivery.beginJob();
  const program = ext.orders.beginProgram('job');
  lose(ext);
  // Connected again before the job is ordered, so the refusal below can't come from a missing
  // connection at that moment. It must come from the loss during packing, which the old upload
  // remembers.
  ext.connected = true;
  expect(program.aborted, 'the program of the next one').toBe(false);
  expect(await settled(delivery.orderJob(upload, 'T1', hear('T1')))).toMatch('connect');
  expect(heard).toEqual([]);
  // A new beginJob gives an upload that began after the loss, so this one is accepted. Only the
  // old one is barred.
  const next = settled(delivery.orderJob(delivery.beginJob(), 'T2', hear('T2')));
  expect([await next, heard]).toEqual(['done', ['T2']]);
});

describe('a cancelled upload', () => {
  it.each([
    ['waits on the machine', [['BEFORE_START', 'T1']], 1],
    [
      'is there, though only its state was reported at first',
      [
        ['BEFORE_START', 'T0'],
        ['BEFORE_START', 'T1'],
      ],
      1,
    ],
    ['has given way to the job of another phone', [['START_PROCESS', 'T2']], 0],
    ['has given way to one that is reported only when it is paused', [['PAUSE_PROCESS', 'T2']], 0],
    ['has ended', [['START_PROCESS', 'T1'], ['FINISH_PROCESS']], 0],
    ['may still be there, as only the job before has ended', [['CANCEL_PROCESS', 'T1']], 1],
    [
      'was named before the end of the job before it',
      [['BEFORE_START', 'T1'], ['CANCEL_PROCESS'], ['BEFORE_START', 'T1']],
      1,
    ],
  ])('is stopped on the machine if it may still be there: its job %s', async (_, reports, stops) => {
    const { delivery, heard, order, pass, report } = createMachine();
    // T0 is the job that the machine had before the upload. Some rows depend on it: a
    // CANCEL_PROCESS right after the upload may be the end of T0, even under the name T1, so T1
    // must still be stopped.
    report('BEFORE_START', 'T0');
    const job = order();
    await pass();
    job.answer();
    await job.ended;
    // A row may leave out the task, as in FINISH_PROCESS after START_PROCESS for T1. That end
    // counts for T1, because T1 was seen to begin, and so no stop is expected.
    for (const [state, taskId] of reports) report(state!, taskId);
    await delivery.cancelUpload();
    expect(heard.filter((name) => name === 'stop')).toHaveLength(stops);
  });

  it('that was refused because another phone was faster leaves that phone’s job alone', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    const job = order();
    await pass();
    // Reported before the refusal arrives, so the app already knows T2 when the user cancels. A
    // stop now would hit T2, as T1 never got there.
    report('START_PROCESS', 'T2');
    job.fail(refusal);
    expect(await job.ended).toBe('refused');
    await delivery.cancelUpload();
    expect(heard).toEqual(['T1']);
  });

  it('is stopped on the machine, though the phone has not reported its last bytes', async () => {
    const { delivery, heard } = createMachine();
    // The callback never uses onWhole, so the answer alone has to show that the machine has the
    // job.
    await delivery.transferJob(delivery.beginJob(), 'T1', async () => ({}));
    await delivery.cancelUpload();
    expect(heard).toEqual(['stop']);
  });

  it('is stopped on the machine, though the upload that it has replaced is answered after it', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    let answer!: (value: unknown) => void;
    const sending = new Promise((resolve) => {
      answer = resolve;
    });
    const former = settled(delivery.transferJob(delivery.beginJob(), 'T1', () => sending));
    await pass();
    const job = order('T2');
    job.answer();
    await job.ended;
    // The older upload is answered last. It is no longer the newest attempt, so its answer must
    // not put T1 in place of T2 as the job that a cancel is about.
    answer({});
    await former;
    report('BEFORE_START', 'T2');
    await delivery.cancelUpload();
    expect(heard).toEqual(['T2', 'stop']);
  });

  it('is stopped on a slow machine that has only just begun the job before it', async () => {
    const { delivery, heard, order, pass, report } = createMachine({ isStopped: async () => true });
    for (const taskId of ['T1', 'T2']) {
      const job = order(taskId);
      await pass();
      job.answer();
      await job.ended;
    }
    report('START_PROCESS', 'T1');
    await delivery.cancelUpload();
    // The first stop ended only T1. T2 was cancelled with it but is still to come, so its record
    // must outlast this end and send the second stop at START_PROCESS.
    report('CANCEL_PROCESS', 'T1');
    report('START_PROCESS', 'T2');
    expect(heard).toEqual(['T1', 'T2', 'stop', 'stop']);
  });

  it('does not stop the next job, which was sent while the phone broke the upload off', async () => {
    const { delivery, heard, order, pass } = createMachine();
    let fail!: (error: Error) => void;
    const sending = new Promise<never>((_, reject) => (fail = reject));
    const sent = settled(delivery.transferJob(delivery.beginJob(), 'T1', () => sending));
    await pass();
    // Not awaited, as the phone fails the transfer only further down. T2 is sent and accepted in
    // between, and a stop sent after that would hit T2.
    const cancelled = delivery.cancelUpload();
    const next = order('T2');
    await pass();
    next.answer();
    expect(await next.ended).toBe('done');
    fail(new Error('canceled'));
    await Promise.all([cancelled, sent]);
    expect(heard).toEqual(['T2']);
  });

  it.each([
    // The phone may have sent more than it has reported.
    [0.4, ['cancel', 'stop'], 'done'],
    [1, ['stop', 'stop'], 'done'],
  ])(
    'is stopped on the machine, whether the phone has sent all of it or only a part: %d',
    async (share, expected, outcome) => {
      const { delivery, heard, hear, pass, report } = createMachine();
      let answer!: (value: unknown) => void;
      const upload = delivery.beginJob();
      const sent = settled(
        delivery.transferJob(upload, 'T1', (onWhole) => {
          const transfer = new PhoneTransfer(upload.signal, onWhole);
          const sending = new Promise((resolve, reject) => {
            answer = resolve;
            transfer.onCancel(hear('cancel', async () => reject(new Error('error'))));
          });
          transfer.follow(share);
          return transfer.settle(sending);
        }),
      );
      await pass();
      const cancelled = settled(delivery.cancelUpload());
      await pass();
      // With a share of 1 this is the machine's late answer. With 0.4 it changes nothing once the
      // cancel handler has rejected the promise, because a settled promise ignores later calls.
      answer({});
      expect(await cancelled).toBe(outcome);
      expect(await sent).toBe('the job was cancelled');
      report('START_PROCESS', 'T1');
      // At 0.4 the cancel goes to the phone, and the machine is stopped only when it reports T1.
      // At 1 there is nothing left to break off, so the machine is stopped at once, and again when
      // it begins T1 after all.
      expect(heard).toEqual(expected);
    },
  );
});

test('a cancelled job that the phone has sent all the same is stopped, and does not wait for the machine’s button', async () => {
  const { ext, delivery, heard, hear, pass, report } = createMachine();
  let answer = () => {};
  const sending = new Promise<void>((resolve) => (answer = resolve));
  const sent = settled(delivery.transferJob(delivery.beginJob(), 'T1', () => sending));
  await pass();
  ext.orders.withdraw('job');
  // The plain promise ignores the withdrawal, so the machine gets the job although the user has
  // cancelled it. The upload must still end as cancelled.
  answer();
  expect(await sent).toBe('the job was cancelled');
  report('BEFORE_START', 'T1');
  await pass();
  expect(heard).toEqual(['stop']);

  const next = delivery.orderJob(delivery.beginJob(), 'T2', hear('T2'));
  await pass();
  await next;
  report('BEFORE_START', 'T2');
  // Leaves time for a late stop to show up. The record of T1 must not reach T2, which waits in the
  // same state.
  await pass(5000);
  expect(heard).toEqual(['stop', 'T2']);
});

test('a cancelled job that a slow phone sends all the same is stopped, and does not replace the next one', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  const { sent: cancelled } = sendByPhone({ delivery, hear });
  await pass();
  // The cancel and the passing of time run side by side: on a fake clock, awaiting the cancel
  // first could wait for a timer that never fires.
  await Promise.all([delivery.cancel(), pass(3000), cancelled]);
  const next = order('T2');
  await pass();
  next.answer();
  expect(await next.ended).toBe('done');
  heard.length = 0;
  report('START_PROCESS', 'T1');
  expect(heard).toEqual(['stop']);
});

test('a replaced job that the phone has already sent whole is stopped, and does not replace the next one', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  const { sent: replaced, follow } = sendByPhone({ delivery, hear }, { onStop: () => {} });
  await pass();
  order('T2');
  await pass();
  // The last bytes are reported only after T2 has replaced the upload. T1 may therefore be on the
  // machine, and its START_PROCESS has to be answered with a stop.
  follow(1);
  report('START_PROCESS', 'T1');
  await Promise.all([pass(3000), replaced]);
  expect(heard).toEqual(['T2', 'stop']);
});

test('a job goes on though the machine first reports it by the name of the one that the phone has broken off', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  const { sent: replaced } = sendByPhone({ delivery, hear }, { onStop: () => {} });
  await pass();
  report('START_PROCESS', 'T1');
  report('FINISH_PROCESS', 'T1');
  const next = order('T2');
  await Promise.all([pass(3000), replaced]);
  // T1 was already seen to begin and finish, so this report is about T2 under the old name. A stop
  // here would end the job that the user wants.
  report('START_PROCESS', 'T1');
  await pass();
  report('START_PROCESS', 'T2');
  next.answer();
  expect(await next.ended).toBe('done');
  expect(heard).toEqual(['T2']);
});

test('a job that is sent again while the phone breaks off the first try goes on', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  const { sent: first } = sendByPhone({ delivery, hear });
  await pass();
  const second = order('T1');
  await pass(3000);
  await first;
  second.answer();
  expect(await second.ended).toBe('done');
  report('START_PROCESS', 'T1');
  await pass(3000);
  // On an array, toContain compares whole entries, so the 'phone stops' of the first try doesn't
  // count as a 'stop'.
  expect(heard).not.toContain('stop');
});

test('a phone that still waits for the answer to a cancelled job does not send it once more', async () => {
  const { delivery, heard, hear, pass, report } = createMachine();
  const { sent } = sendByPhone({ delivery, hear }, { share: 1 });
  await pass();
  report('START_PROCESS', 'T1');
  await delivery.cancel();
  // The machine is stopped first and the phone broken off after it, so that the phone doesn't go
  // on waiting and send the job again.
  expect(heard).toEqual(['stop', 'phone stops']);
  await pass(3000);
  expect(await sent).toBe('the job was cancelled');
});

test('the phone does not wait forever for the answer to a complete job that was replaced', async () => {
  const { delivery, heard, hear, pass } = createMachine();
  const { sent } = sendByPhone({ delivery, hear }, { share: 1 });
  await pass();
  // Beginning an upload is enough to replace the one before; nothing has to be sent. The phone is
  // still left alone after 11 seconds, as the answer may yet come, but is broken off by 16.
  delivery.beginJob();
  await pass(11_000);
  expect(heard).not.toContain('phone stops');
  await pass(5000);
  expect(heard).toContain('phone stops');
  expect(await sent).toMatch('replaced');
});

describe('a user who leaves a machine', () => {
  const leave = (ext: ReturnType<typeof createMachine>['ext']) => {
    ext.emit('disconnect');
    ext.onDisconnect();
  };

  it('breaks off the running upload, and a job that still comes of it is stopped', async () => {
    const machine = createMachine();
    const { ext, heard, pass, report } = machine;
    const { sent } = sendByPhone(machine, { share: 0.4 });
    await pass();
    leave(ext);
    expect(await sent).toBe('disconnect');
    expect(heard).toEqual(['phone stops']);
    // The record of the broken-off upload has to survive the disconnect: the phone had reported
    // 0.4, yet the machine may have received more.
    ext.connected = true;
    report('START_PROCESS', 'T1');
    expect(heard).toEqual(['phone stops', 'stop']);
  });

  it('breaks off a cancelled upload that the machine is slow to end', async () => {
    const machine = createMachine();
    const { ext, delivery, heard, pass } = machine;
    const { sent } = sendByPhone(machine, { share: 1 });
    await pass();
    const cancelled = settled(delivery.cancelUpload());
    await pass();
    // The upload was complete, so only the machine has been told to stop and the phone still
    // waits. Leaving must end that wait, or neither promise below would settle.
    expect(heard).toEqual(['stop']);
    leave(ext);
    await Promise.all([sent, cancelled]);
    expect(heard).toContain('phone stops');
  });

  it.each([
    ['for good', true, []],
    ['for a while', false, ['stop']],
  ])(
    '%s has a job whose cancel got no answer stopped at the next connection: %s',
    async (_, isForgotten, later) => {
      // A variable, so that the machine can begin to answer later: the arrow function given to
      // createMachine looks up the current stop at each call.
      let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
      const { ext, delivery, heard, pass, report } = createMachine({ stop: () => stop() });
      report('START_PROCESS', 'T1');
      expect(await settled(delivery.cancel())).toMatch('may still');
      leave(ext);
      if (isForgotten) delivery.forget();
      // The next user's screens know the machine, too.
      if (isForgotten) expect(await settled(delivery.cancel())).toBe('device not connected');
      stop = async () => ({});
      heard.length = 0;
      ext.connected = true;
      ext.emit('connected');
      // The same job goes on after the reconnect. After a sign-out it belongs to the next user and
      // is left alone; otherwise the unanswered cancel still holds and is sent again.
      report('START_PROCESS', 'T1');
      await pass(3000);
      expect(heard).toEqual(later);
    },
  );
});

test('a job that is being prepared when its user signs out is not sent', async () => {
  const { delivery, heard, hear } = createMachine();
  const upload = delivery.beginJob();
  delivery.forget();
  expect(await settled(delivery.orderJob(upload, 'T1', hear('T1')))).toBe('the job was cancelled');
  // The callback that would send the job must not even be called.
  expect(heard).toEqual([]);
});

test('a job that is sent again right after its end does not count as ended', async () => {
  const { delivery, hear, order, pass, report } = createMachine();
  order('T1').answer();
  await pass();
  report('BEFORE_START', 'T1');
  report('CANCEL_PROCESS', 'T1');
  order('T1').answer();
  await pass(3000);
  report('BEFORE_START', 'T2');
  // This message shows that T1 is still the expected job: the CANCEL_PROCESS belonged to its first
  // upload and must not be held against the second.
  expect(await settled(delivery.start(hear('start')))).toBe('the machine has another job by now');
});
