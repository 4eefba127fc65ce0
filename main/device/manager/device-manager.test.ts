/*
 * Drives a device manager against fake machines, a fake cloud and fake timers, and checks which
 * machine is the current one, which links stand and which timers remain. The tests hand a map from
 * address to machine to createWorld and keep that map: plugging, delaying or replacing an entry
 * later changes what the manager meets at that address. Time moves through wait, so the order of
 * the steps between two waits is the scenario itself. Results are read from the manager's values,
 * from the machine's connects counter and connector, and from takeLog, which empties the log as it
 * returns it, so that an expected log covers just the events since the previous call.
 */
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { noteOwedAlarm, owedAlarms } from '@/ext-framework/contract/owed-alarms';
import { type ProcessingTaskRecord, ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { changeTasks } from '@/ext-framework/contract/task-writes';
import { createWorld, FakeMachine } from './fake-world';

// Fresh fake timers for each test start the timer count at zero, which the checks of
// vi.getTimerCount() rely on. Switching back to real timers afterwards also drops a clock that a
// test has moved by hand. The void keeps the hook from returning a value, as Vitest treats a
// function returned from beforeEach as a cleanup.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const A = '10.0.0.1';
const B = '10.0.0.2';
/**
 * A function and not a constant, because the tests change the machines and the map in place. Both
 * machines share the model and differ in their serial number, so their extensions can be told
 * apart only by the part behind the colon, as in LR330:SNA. The first row belongs to address A and
 * has the id 1.
 */
const twoMachines = () => ({ [A]: new FakeMachine('LR330', 'SNA'), [B]: new FakeMachine('LR330', 'SNB') });

test('one tap connects a machine, starts its extension and makes it the current one', async () => {
  const { manager, tap, takeLog } = await createWorld(twoMachines());
  const ext = await tap();
  // The order matters as much as the entries: the extension is initialised and connected before it
  // gets the project, and it becomes active last. A tap without an argument takes the first row.
  expect(takeLog()).toEqual(['SNA init', 'SNA connected', 'SNA has the project', 'SNA active']);
  expect(manager.currentInstanceId.value).toBe('LR330:SNA');
  expect([manager.ext.value, manager.connected.value, manager.hasConnected.value]).toEqual([ext, true, true]);
  expect(ext.deviceInfo).toMatchObject({ id: '1', connectIdentity: A, isLocalOnline: true });
  expect(manager.connectStatus).toMatchObject({ 'LR330:SNA': { ip: A, localConnected: true } });
});

/** Taps a machine that only the cloud reaches, while the account is still being connected to it. */
async function tapTooEarly() {
  const machines = twoMachines();
  const world = await createWorld(machines);
  const { rows, cloud, tap, wait } = world;
  // Three things have to come together: the LAN link is gone, the row says that the machine is
  // online, and the cloud link has dropped. After the two seconds a second link exists as
  // cloud.links[1], but nobody has accepted it yet, so the tap starts in the gap between both.
  machines[A].unplug();
  rows[0]!.isOnline = true;
  cloud.links[0]!.drop();
  await wait(2000);
  // The pending tap is wrapped in an object on purpose. An async function that returned the bare
  // promise would make its caller wait for the tap, while these tests have to act before the tap
  // is answered.
  return { ...world, wasConnected: tap().then(({ connected }) => connected) };
}

test('a tap on a machine that only the cloud reaches waits while the account is still being connected to it', async () => {
  const { cloud, manager, wait, wasConnected } = await tapTooEarly();
  await wait(1000);
  // The machine is already the current one while its tap is still pending, so the choice of the
  // user doesn't depend on the cloud's answer.
  expect(manager.currentInstanceId.value).toBe('LR330:SNA');
  await cloud.links[1]!.accept();
  expect(await wasConnected).toBe(true);
});

test('a tap on a machine that only the cloud reaches waits for a slow cloud to tell that it is online', async () => {
  const { rows, cloud, wait, wasConnected } = await tapTooEarly();
  await wait(4000);
  // An undefined list stands for a cloud that gives no list, which differs from an empty list
  // without the machine. The link is accepted 4 s after the tap, the list comes at 5.5 s, and the
  // answer is due by 7 s.
  cloud.bound = undefined;
  await cloud.links[1]!.accept();
  await wait(1500);
  cloud.bound = rows;
  await wait(1500);
  // Promise.race prefers the first entry that is already settled, so this yields true only if the
  // tap was answered before this line. A tap that is still pending loses against the plain string.
  expect(await Promise.race([wasConnected, 'late'])).toBe(true);
});

test('a machine that only the cloud will reach is the current one again after a tap in between on another', async () => {
  const { rows, cloud, manager, tap, wait, wasConnected } = await tapTooEarly();
  // This tap finishes while the first one is still waiting. The repeated tap on the first machine
  // must then win back the current place, and the one accepted cloud link has to answer both
  // waiting taps.
  await tap(rows[1]);
  const again = tap();
  await wait(1000);
  expect(manager.currentInstanceId.value).toBe('LR330:SNA');
  await cloud.links[1]!.accept();
  expect([await wasConnected, (await again).connected]).toEqual([true, true]);
});

test('two machines of one model get an extension each, also when they are connected at once', async () => {
  const { rows, extensions, tap } = await createWorld(twoMachines());
  // Promise.all starts both taps before either machine is ready. If extensions were looked up by
  // model alone, the second tap would get the extension of the first, and the count would be one.
  const [a, b] = await Promise.all([tap(rows[0]), tap(rows[1])]);
  expect([a.instanceId, b.instanceId, extensions.exts.length]).toEqual(['LR330:SNA', 'LR330:SNB', 2]);
});

test('the last tap wins, whichever machine is ready first', async () => {
  const machines = twoMachines();
  const { rows, manager, tap, wait } = await createWorld(machines);
  // The second machine is ready after 100 ms and the first after 1000 ms, so the order of
  // readiness is the reverse of the order of the taps. The late first machine still connects, but
  // must not take the current place back.
  machines[A]!.delay = 1000;
  machines[B]!.delay = 100;
  const first = tap(rows[0]);
  const second = tap(rows[1]);
  await wait(1000);
  expect([(await first).connected, (await second).connected]).toEqual([true, true]);
  expect(manager.currentInstanceId.value).toBe('LR330:SNB');
});

test('a machine that is tapped while another model’s extension is loaded stays the current one', async () => {
  const { extensions, manager, tap, wait } = await createWorld(twoMachines());
  // The real method is bound before the spy replaces it, otherwise the delayed implementation
  // would call itself. The delay applies to one call, so LR310 has to be requested before the tap;
  // the extension for the tapped machine then loads at normal speed.
  const load = extensions.loadExt.bind(extensions);
  vi.spyOn(extensions, 'loadExt').mockImplementationOnce(async (id) => {
    await new Promise((resolve) => setTimeout(resolve, 1000));
    return load(id);
  });
  const loaded = manager.loadExt('LR310');
  await tap();
  await wait(1000);
  // The extension loaded for LR310 carries the id QB7. It arrives a second after the tap, and a
  // manager that made each loaded extension current on arrival would replace LR330:SNA here.
  expect([(await loaded).id, manager.currentInstanceId.value]).toEqual(['QB7', 'LR330:SNA']);
});

test.each(['LR330:SNA', 'LR330'])(
  'a machine whose first connection is cancelled half-way does not replace %s as the current one',
  async (current) => {
    const machines = twoMachines();
    const { rows, manager, connections, tap, wait } = await createWorld(machines);
    // This extension was only loaded for drawing, and would accept any machine of its model.
    await (current === 'LR330:SNA' ? tap(rows[0]) : manager.loadExt(current));
    machines[B]!.delay = 1000;
    // The expectation is attached before time moves. The tap is rejected during one of the waits,
    // and a rejection without a handler at that moment would be reported as unhandled and fail the
    // run. Other tests here that expect a failing tap do the same.
    const given = expect(tap(rows[1])).rejects.toThrow('取消');
    await wait(500);
    manager.closeConnect('LR330:SNB');
    await wait(1000);
    await given;
    // The cancel comes at 500 ms of the 1000 ms that the machine needs, and the check at 1500 ms,
    // when a late success would have shown. That the machine is no longer wanted matters too, as a
    // wanted machine would be tried again.
    expect([manager.currentInstanceId.value, connections.isWanted(rows[1]!)]).toEqual([current, false]);
  },
);

test('a user who taps another machine and then the first again, before the other is ready, stays with the first', async () => {
  const machines = twoMachines();
  const { rows, manager, tap, wait } = await createWorld(machines);
  await tap(rows[0]);
  machines[B]!.delay = 1000;
  void tap(rows[1]);
  await tap(rows[0]);
  await wait(1000);
  expect(manager.currentInstanceId.value).toBe('LR330:SNA');
});

test('a machine that gets ready only after its tap has failed does not become the current one, unless it was tapped again', async () => {
  for (const isTappedAgain of [false, true]) {
    const machines = twoMachines();
    const { rows, manager, tap, wait } = await createWorld(machines);
    await tap(rows[0]);
    // The numbers add up to the moment of readiness: 10 s until the possible second tap, 10 s more
    // until the first tap is given up, and 5 s until the machine answers at 25 s.
    machines[B]!.delay = 25_000;
    const late = tap(rows[1]);
    // Read directly after the tap, because a later tap replaces it. Giving up this value at 20 s
    // therefore cancels the claim of the first tap, but leaves that of a second tap on the same
    // machine alone.
    const { lastTap } = manager;
    await wait(10_000);
    // The second tap may come from another list, whose wait ends later.
    if (isTappedAgain) void tap(rows[1]);
    await wait(10_000);
    manager.giveUpTap(lastTap);
    await wait(5000);
    expect((await late).connected).toBe(true);
    expect(manager.currentInstanceId.value).toBe(isTappedAgain ? 'LR330:SNB' : 'LR330:SNA');
  }
});

test('a job that is followed through the cloud stays connected when the LAN refuses this phone', async () => {
  const machines = twoMachines();
  const laser = machines[A]!;
  laser.owner = 'another';
  laser.isPluggedIn = false;
  const { tap, wait, setCloud } = await createWorld(machines);
  setCloud(true);
  const ext = await tap();
  laser.isPluggedIn = true;
  // A minute is enough for many attempts, yet the counter stays at 1: the machine, which belongs
  // to another phone, refuses once and is not asked again in the background. The refusal must not
  // end the link through the cloud either. A tap of the user asks once more, which makes it 2.
  await wait(60_000);
  expect([ext.connected, laser.connects]).toEqual([true, 1]);
  await tap();
  expect([ext.connected, laser.connects]).toEqual([true, 2]);
});

test.each([false, true])(
  'a machine that refuses the app for a moment after its return is connected again (cloud: %s)',
  async (isOnline) => {
    const machines = twoMachines();
    const { tap, wait, setCloud } = await createWorld(machines);
    setCloud(isOnline);
    const ext = Object.assign(await tap(), { hasJob: true });
    machines[A]!.isBusy = true;
    machines[A]!.unplug();
    machines[A]!.isPluggedIn = true;
    await wait(10_000);
    machines[A]!.isBusy = false;
    await wait(20_000);
    // The three connects are the tap, the attempt that the busy machine refused, and the one after
    // it was free again. Being busy is thus a passing refusal that is retried, unlike a machine
    // that wants its button pressed.
    expect([ext.connected, ext.connector?.isLocalConnected, machines[A]!.connects]).toEqual([true, true, 3]);
  },
);

test('a machine that was busy at first and then asks for its button is not asked again and again', async () => {
  const machines = twoMachines();
  const { tap, wait, setCloud } = await createWorld(machines);
  setCloud(true);
  await tap();
  machines[A]!.isBusy = true;
  machines[A]!.unplug();
  machines[A]!.isPluggedIn = true;
  await wait(10_000);
  // Now the reason for the refusal changes from busy to a missing button. The tap adds the third
  // connect, after the first tap and the busy attempt, and the minute that follows must add none,
  // though earlier the machine was one to retry.
  Object.assign(machines[A]!, { isBusy: false, owner: 'another' });
  await tap();
  await wait(60_000);
  expect(machines[A]!.connects).toBe(3);
});

test('a tap fails on a machine whose button is not pressed, though the cloud could reach it', async () => {
  const machines = twoMachines();
  Object.assign(machines[A]!, { owner: 'another', delay: 15_000 });
  const { tap, wait, setCloud } = await createWorld(machines);
  setCloud(true);
  // A reachable cloud doesn't turn this refusal into a success: the user is standing at a machine
  // that asks for its button, and the tap has to tell him that it was refused.
  const refused = expect(tap()).rejects.toThrow('设备拒绝');
  await wait(15_000);
  await refused;
});

test('a second tap on the same machine shares the attempt and counts as the last one', async () => {
  const machines = twoMachines();
  const { rows, manager, tap, wait } = await createWorld(machines);
  machines[A]!.delay = 1000;
  const first = tap(rows[0]);
  void tap(rows[1]);
  await wait(500);
  expect(manager.currentInstanceId.value).toBe('LR330:SNB');
  // The very same promise comes back, so the attempt that began at 0 ms goes on and ends at 1000
  // ms with a single connect. Still, the repeated tap counts as the newest one, which moves the
  // current place from SNB to SNA.
  expect(tap(rows[0])).toBe(first);
  await wait(500);
  expect(manager.currentInstanceId.value).toBe('LR330:SNA');
  expect(machines[A]!.connects).toBe(1);
});

test('a tap is not satisfied with a background attempt', async () => {
  const machines = twoMachines();
  const { rows, manager, tap, wait } = await createWorld(machines);
  await tap(rows[1]);
  machines[A]!.delay = 1000;
  // The last argument false marks a connect that no user asked for, which has no claim to the
  // current place while another machine holds it. The tap that joins it halfway must add that
  // claim instead of just taking over its result.
  const background = manager.connectExt(rows[0]!, undefined, false);
  const ext = tap(rows[0]);
  await wait(1000);
  await background;
  expect((await ext).connected).toBe(true);
  expect(manager.currentInstanceId.value).toBe('LR330:SNA');
});

test('a lost machine is gone at once and comes back by itself', async () => {
  const machines = twoMachines();
  const { manager, tap, takeLog, wait } = await createWorld(machines);
  await tap();
  takeLog();
  machines[A]!.unplug();
  // The log is read without any wait in between, so the loss has to be reported in the same call
  // that cuts the link. A manager that waited for a timer here would let the screen show a dead
  // machine.
  expect(takeLog()).toEqual(['SNA gone', 'current lost']);
  expect([manager.connected.value, manager.hasConnected.value, manager.connectStatus]).toEqual([
    false,
    false,
    {},
  ]);

  await wait(20_000);
  expect(takeLog()).toEqual([]);
  machines[A]!.isPluggedIn = true;
  // Five seconds after its return the machine is connected again without a tap. It has stayed the
  // current one in the meantime, and the log therefore has no new entry for becoming active.
  await wait(5000);
  expect(takeLog()).toEqual(['SNA init', 'SNA connected']);
  expect([manager.connected.value, manager.currentInstanceId.value]).toEqual([true, 'LR330:SNA']);
});

/**
 * One way to part from a machine. The result is unknown because the manager's methods differ in
 * what they return, and the tests don't wait for it but look at the connection afterwards.
 */
type Leave = (world: Awaited<ReturnType<typeof createWorld>>) => unknown;

test.each<[string, Leave, { isForGood?: boolean }?]>([
  ['disconnected', ({ manager }) => manager.closeConnect('LR330:SNA')],
  ['disconnected by its address', ({ manager }) => manager.disconnectDevice(A)],
  ['removed from the account', ({ manager }) => manager.forgetDevice('1'), { isForGood: true }],
  ['left', ({ manager }) => manager.clearDevice()],
  ['left by its user', ({ manager }) => manager.leaveAccount(), { isForGood: true }],
])('a machine that is %s in the middle of a frame still gets its stop', async (_, leave, options) => {
  const machines = twoMachines();
  const world = await createWorld(machines);
  const isConnected = () => machines[A]!.connector!.isConnected;
  let stop = () => {};
  const begin = async () => {
    await world.tap();
    // The outer world is what createWorld returned, the inner one holds the switches of the fake.
    // As long as the promise in unattended is open, the machine still has to get its stop. The
    // promise constructor runs its callback at once, so stop is already set when begin returns.
    world.world.unattended = new Promise<void>((resolve) => {
      stop = resolve;
    });
    leave(world);
    await world.wait(1000);
    expect(isConnected()).toBe(true);
  };
  // The first round shows that the connection closes as soon as the stop has arrived. The second
  // one, below, never resolves the promise and shows that the wait has a limit of less than 11 s,
  // so a stop that never gets through can't hold the connection forever.
  await begin();
  stop();
  await world.wait();
  expect(isConnected()).toBe(false);

  await begin();
  await world.wait(10_000);
  expect(isConnected()).toBe(false);

  // The user may come back before the stop has arrived. Another user gets a new connection.
  await begin();
  await world.tap();
  await world.wait(10_000);
  // Each of the three rounds begins with a tap that needs a new connection, which makes three
  // connects. If the machine was merely left, the returning tap takes over the connection that is
  // still open. After a removal from the account or a sign-out it must not, so there is a fourth.
  expect([isConnected(), machines[A]!.connects]).toEqual([true, options?.isForGood ? 4 : 3]);
  expect(world.manager.currentInstanceId.value).toBe('LR330:SNA');
});

test.each([
  { stage: 'IDLE', isNew: true },
  { stage: 'PAUSE_PROCESS', isNew: false },
  { stage: 'PAUSE_PROCESS', isNew: true, isCancelled: true },
])(
  'a machine that is left during an upload stays connected until the upload is taken back: %o',
  async ({ stage, isNew, isCancelled }) => {
    const machines = twoMachines();
    const { manager, tap, wait } = await createWorld(machines);
    // Stays an empty function when no upload is to be cancelled, so that the call further down
    // works in both cases. Otherwise it ends the cancelling and thereby releases the connection.
    let end = () => {};
    const cancelUpload = vi.fn(
      () =>
        new Promise<void>((resolve) => {
          end = resolve;
        }),
    );
    const ext = Object.assign(await tap(), { job: { state: { stage }, cancelUpload } });
    // Marks a job as sent to the machine but not yet seen in its state, which makes a paused
    // machine ambiguous: the pause may belong to an earlier job. Withdrawing the order doesn't
    // remove that doubt, so the upload is taken back in this case, too.
    ext.orders.send('job', ext.orders.begin('job'));
    if (isCancelled) ext.orders.withdraw('job');
    manager.clearDevice();
    // A slow machine may take up the job this late.
    await wait(10_000);
    // With isNew the machine is still connected after 10 s and cancelUpload was called exactly
    // once; without it there was no call and the connection is closed already. Number(isNew) turns
    // the flag into the expected count, 1 or 0.
    expect([cancelUpload.mock.calls.length, machines[A]!.connector!.isConnected]).toEqual([
      Number(isNew),
      isNew,
    ]);
    end();
    await wait();
    expect(machines[A]!.connector!.isConnected).toBe(false);
  },
);

test('a machine that is being left is reconnected only by a tap of the user', async () => {
  const machines = twoMachines();
  const { rows, world, manager, tap, wait } = await createWorld(machines);
  await tap();
  world.unattended = new Promise(() => {});
  manager.clearDevice();
  // The connection is still open at this moment, as the stop is pending. A background connect must
  // not adopt it, because that would undo the user's decision to leave; a tap may, as shown
  // further up.
  await expect(manager.connectExt(rows[0]!, undefined, false)).rejects.toThrow();
  await wait(10_000);
  expect([machines[A]!.connector!.isConnected, manager.currentInstanceId.value]).toEqual([false, '']);
});

test('a machine whose flame alarm is switched off stays connected until that is on again', async () => {
  const machines = twoMachines();
  const { storage, manager, tap, wait } = await createWorld(machines);
  await tap();
  noteOwedAlarm(storage, 'SNA', true);
  manager.clearDevice();
  // Twenty seconds are longer than the limit for a pending stop, so the owed alarm holds the
  // connection by a rule of its own. It is noted under the serial number, and clearing the note
  // closes the connection within a second.
  await wait(20_000);
  expect(machines[A]!.connector!.isConnected).toBe(true);
  noteOwedAlarm(storage, 'SNA', false);
  await wait(1000);
  expect(machines[A]!.connector!.isConnected).toBe(false);
});

test.each([A, B] as const)(
  'a lost machine that the user has given up gets its flame alarm back at %s, and is then left again',
  async (address) => {
    const machines = twoMachines();
    const { rows, storage, world, manager, tap, wait } = await createWorld(machines);
    // The tests in which the manager goes to a machine on its own account because of an owed alarm
    // call init first. In this one the user has disconnected the lost machine, so no ordinary
    // reconnect is left that could bring it back.
    manager.init();
    await tap();
    noteOwedAlarm(storage, 'SNA', true);
    machines[A]!.unplug();
    await wait(3000);
    manager.closeConnect('LR330:SNA');
    world.readMore = async () => noteOwedAlarm(storage, 'SNA', false);
    const machine = machines[A]!;
    machine.isPluggedIn = true;
    // The same object is entered under the new address, so its counter runs on whichever address
    // is used. Two connects are expected: the tap, and the visit during which readMore clears the
    // note.
    machines[address] = machine;
    rows[0]!.ip = address;
    await wait(20_000);
    expect([machine.connects, machine.connector!.isConnected]).toEqual([2, false]);
    expect(owedAlarms(storage)).toEqual([]);
  },
);

test('a machine that an earlier start of the app has left without flame alarm is connected only to switch that on', async () => {
  const machines = twoMachines();
  const { list, storage, world, manager, tap, takeLog, wait } = await createWorld(machines);
  list.allDevices = [];
  machines[A]!.isPluggedIn = false;
  noteOwedAlarm(storage, 'SNA', true);
  manager.init();
  await wait(10_000);
  // The device list is empty, so the note in the storage is what leads to this machine. Nothing
  // can be connected while it is off, and the manager has to keep looking until it is there.
  expect(machines[A]!.connects).toBe(0);
  machines[A]!.isPluggedIn = true;
  world.readMore = async () => noteOwedAlarm(storage, 'SNA', false);
  await wait(70_000);
  expect([machines[A]!.connects, machines[A]!.connector!.isConnected]).toEqual([1, false]);
  // The visit leaves no trace for the user: no machine becomes the current one. The second machine
  // is at hand as well, but owes no alarm and is not touched.
  expect([manager.currentInstanceId.value, machines[B]!.connects]).toEqual(['', 0]);

  // The user turns to the machine meanwhile, or was there before, so the connection is his.
  noteOwedAlarm(storage, 'SNA', true);
  world.readMore = async () => {};
  await wait(30_000);
  expect(machines[A]!.connector!.isConnected).toBe(true);
  takeLog();
  await tap();
  // The extension starts anew, as it has asked the user nothing during the visit.
  expect(takeLog().slice(0, 3)).toEqual(['SNA gone', 'SNA init', 'SNA connected']);
  noteOwedAlarm(storage, 'SNA', false);
  await wait(70_000);
  // The two connects are the two visits; the tap has taken over the open connection of the second
  // one. From then on it belongs to the user, so clearing the note, which ended the first visit,
  // must not close it.
  expect([machines[A]!.connects, manager.connected.value]).toEqual([2, true]);

  manager.clearDevice();
  await wait(70_000);
  machines[A]!.delay = 20_000;
  const tapped = tap();
  await wait();
  // The alarm becomes owed while the tap's own attempt of 20 s is under way. Starting a visit next
  // to it would be a fourth connect, so the visit has to leave the machine to the running tap.
  noteOwedAlarm(storage, 'SNA', true);
  await wait(30_000);
  expect([(await tapped).connected, machines[A]!.connects]).toEqual([true, 3]);
});

test('a machine that is connected by its cable, while the app connects it for its flame alarm, stays connected', async () => {
  const USB = '172.25.3.1';
  const machines = { [A]: new FakeMachine('LR330', 'SNA'), [USB]: new FakeMachine('LR330', 'SNA') };
  machines[A]!.delay = 2000;
  const { list, rows, storage, manager, tap, wait } = await createWorld(machines);
  // Taking the row out with splice empties the array in place. The list is then set by hand to the
  // bound row and a second one for the cable, whose id is its address. Both rows mean the same
  // machine, as they share the serial number.
  const [bound] = rows.splice(0);
  const usbRow = { ...bound!, id: USB, ip: USB, usbIp: USB, isBind: false };
  list.allDevices = [bound!, usbRow];
  noteOwedAlarm(storage, 'SNA', true);
  manager.init();
  await wait(1000);
  const ext = await tap(usbRow);
  noteOwedAlarm(storage, 'SNA', false);
  await wait(3000);
  // The visit runs over the LAN and needs 2 s, while the user's cable is connected after 1 s. Once
  // the alarm is no longer owed, the LAN connection of the visit ends, and that must not take the
  // user's connection with it.
  expect([ext.connected, machines[A]!.connector!.isConnected]).toEqual([true, false]);
});

test('a machine that is connected only for its flame alarm is shown nowhere', async () => {
  const { storage, world, manager, rows, tap, takeLog, setCloud, wait } = await createWorld(twoMachines());
  setCloud(true);
  await tap(rows[1]);
  // Takes a snapshot as text, since the status object may change in place, and a kept reference
  // would then always equal itself.
  const seen = () =>
    JSON.stringify([manager.connectStatus, manager.latestConnectStatus, manager.currentInstanceId.value]);
  const before = seen();
  takeLog();
  noteOwedAlarm(storage, 'SNA', true);
  manager.init();
  await wait(5000);
  expect([takeLog(), seen()]).toEqual([['SNA init', 'SNA connected'], before]);
  noteOwedAlarm(storage, 'SNA', false);
  await wait(1000);
  expect([takeLog(), seen(), manager.connectedExts.size]).toEqual([['SNA gone'], before, 1]);

  // If the extension can't start, the machine doesn't stay connected either.
  world.readDevice = () => Promise.reject(new Error('no answer'));
  noteOwedAlarm(storage, 'SNA', true);
  await wait(11_000);
  expect(manager.getExt('LR330:SNA')!.connector).toBeUndefined();
});

test.each([0, 5000])(
  'a machine that is connected for its flame alarm stays connected for a background connect %i ms later',
  async (ms) => {
    const machines = twoMachines();
    const { rows, storage, manager, wait } = await createWorld(machines);
    machines[A]!.delay = 1000;
    noteOwedAlarm(storage, 'SNA', true);
    manager.init();
    await wait(ms);
    // At 0 ms this meets the visit's attempt, which needs 1000 ms; at 5000 ms it meets a finished
    // one. In both cases the background connect must turn the visit into an ordinary connection,
    // otherwise the cleared note would close it. As no machine was the current one, this one takes
    // the place.
    const connecting = manager.connectExt(rows[0]!, undefined, false);
    await wait(5000);
    expect((await connecting).connected).toBe(true);
    noteOwedAlarm(storage, 'SNA', false);
    await wait(60_000);
    expect([manager.connected.value, manager.currentInstanceId.value]).toEqual([true, 'LR330:SNA']);
  },
);

test('a machine that refuses the app is asked less and less often to switch its alarm on, and not forever', async () => {
  const machines = twoMachines();
  const { storage, manager, wait } = await createWorld(machines);
  machines[A]!.needsButton = true;
  noteOwedAlarm(storage, 'SNA', true);
  manager.init();
  const hour = 3_600_000;
  await wait(hour);
  expect(machines[A]!.connects).toBeLessThan(10);
  // Moves the clock by a week without running the timers that would be due in between, so the
  // manager sees a debt that has suddenly grown old. The counter starts again at zero, and one
  // more hour must pass without an attempt.
  vi.setSystemTime(Date.now() + 7 * 24 * hour);
  machines[A]!.connects = 0;
  await wait(hour);
  expect(machines[A]!.connects).toBe(0);
});

test.each<[string, Leave, Leave]>([
  [
    'removed from the account',
    ({ manager }) => manager.closeConnect('LR330:SNA'),
    ({ manager }) => manager.forgetDevice('1'),
  ],
  ['left by its user', ({ manager }) => manager.disconnectDevice(A), ({ manager }) => manager.leaveAccount()],
])(
  'a machine that is %s while it still gets its stop leaves no connection behind',
  async (_, leave, remove) => {
    const world = await createWorld(twoMachines());
    await world.tap();
    await world.tap(world.rows[1]);
    // The stop never arrives, so the first way of leaving keeps the connection open for a while.
    // The second, stricter way comes during that time and has to reach a connection that is
    // already being left. The other machine is the current one then.
    world.world.unattended = new Promise(() => {});
    leave(world);
    remove(world);
    await world.wait(10_000);
    expect(Boolean(world.connections.getDeviceConnection(world.rows[0]!))).toBe(false);
  },
);

test('when the user signs out, a calibration on a machine that is not the current one still gets its end', async () => {
  const machines = twoMachines();
  const { rows, world, manager, tap, setCloud, wait } = await createWorld(machines);
  const forget = vi.fn();
  Object.assign(await tap(rows[0]), { job: { abandon() {}, forget } });
  await tap(rows[1]);
  // The stop takes 2 s. At 1 s the connection must still stand and the job must still be known; at
  // 6 s both are gone. The sign-out itself therefore can't clean up everything at once.
  world.unattended = new Promise((resolve) => setTimeout(resolve, 2000));
  manager.leaveAccount();
  // The next user has the machine in his account, too.
  setCloud(true);
  await wait(1000);
  // Until then the job is not forgotten, as the machine may still begin it.
  expect([machines[A]!.connector!.isConnected, forget.mock.calls.length]).toEqual([true, 0]);
  await wait(5000);
  expect([machines[A]!.connector!.isConnected, forget.mock.calls.length]).toEqual([false, 1]);
  // The cloud reaches the machine again for the next user, but that must not bring the former
  // user's machine back into the status.
  expect(manager.connectStatus).toEqual({});
});

test.each<[string, Leave]>([
  ['the user has disconnected it', ({ manager }) => manager.closeConnect('LR330:SNA')],
  ['its address was disconnected', ({ manager }) => manager.disconnectDevice(A)],
  ['it has left the account', ({ manager }) => manager.forgetDevice('1')],
  ['the app has left it', ({ manager }) => manager.clearDevice()],
])('a machine is not reconnected after %s, not even when the reconnects have begun', async (_, leave) => {
  for (const isLostBefore of [false, true]) {
    const machines = twoMachines();
    const world = await createWorld(machines);
    await world.tap();
    if (isLostBefore) {
      machines[A]!.unplug();
      // During an attempt, which looks for the machine on the cable first.
      world.list.checkUSBDevice = () => sleep(900).then(() => false);
      // The machine is lost at 0 ms and the search for a cable takes 900 ms, so the leave below
      // falls into a running attempt. That attempt has to notice after its pause that it is no
      // longer wanted.
      await world.wait(3500);
    }
    leave(world);
    machines[A]!.isPluggedIn = true;
    await world.wait(60_000);
    expect([machines[A]!.connects, world.manager.connected.value]).toEqual([1, false]);
    // No timer may be left, or a later reconnect could still come after the minute that was
    // watched. The single connect is the tap.
    expect(vi.getTimerCount()).toBe(0);
  }
});

test.each([
  { hasJob: true, connects: 2 },
  { hasJob: false, connects: 1 },
])('machines that the cloud no longer lists are reconnected only while they work: %o', async (it) => {
  const machines = twoMachines();
  const { cloud, list, tap, wait } = await createWorld(machines);
  Object.assign(await tap(), { hasJob: it.hasJob });
  cloud.bound = [];
  list.allDevices = [];
  // The emptied lists take effect when the cloud has a new link, which is why the old one is
  // dropped and the newest accepted. The machine is still on the LAN at that time and is unplugged
  // afterwards, so its return tells whether it was still wanted.
  cloud.links[0]!.drop();
  await wait(5000);
  await cloud.links.at(-1)!.accept();
  machines[A]!.unplug();
  await wait(5000);
  machines[A]!.isPluggedIn = true;
  await wait(10_000);
  expect(machines[A]!.connects).toBe(it.connects);
});

test.each([
  { machine: 'that another user has bound', isLost: true },
  { machine: 'at work', hasJob: true, isLost: true },
  { machine: 'that only one list lacks', isWrong: true },
  { machine: 'that never was in the account', isBind: false },
])(
  'after a sleep the phone disconnects a machine only if that has left the account: a machine $machine',
  async (it) => {
    // The rows of the table name just what differs from an ordinary bound machine that stays in
    // the account. By default nothing is expected to be lost.
    const { hasJob = false, isWrong = false, isLost = false, isBind = true } = it;
    const { cloud, list, rows, tap, wait } = await createWorld(twoMachines());
    const ext = Object.assign(await tap({ ...rows[0]!, isBind }), { hasJob });
    cloud.links[0]!.drop();
    // Both lists lose the machine together. The row with isWrong then restores the cloud's list
    // alone, so the two contradict each other, and one list without the machine is not enough to
    // disconnect it.
    cloud.bound = list.allDevices = [rows[1]!];
    await wait(2000);
    await cloud.links.at(-1)!.accept();
    if (isWrong) cloud.bound = rows;
    await wait(60_000);
    // A machine at work stays connected here even if it has left the account. For that row the
    // check is true after 60 s, then the job ends, and 30 s later the same machine must be
    // disconnected.
    expect(ext.connected).toBe(hasJob || !isLost);
    ext.hasJob = false;
    await wait(30_000);
    expect(ext.connected).toBe(!isLost);
  },
);

test('a machine that leaves the account during its job is found in the LAN and followed until the job has ended', async () => {
  const machines = twoMachines();
  const { cloud, setCloud, tap, wait } = await createWorld(machines);
  setCloud(true);
  const job = { state: { isProcessing: true, isLocalTask: true }, abandon() {} };
  const ext = Object.assign(await tap(), { hasJob: true, job });
  machines[A]!.unplug();
  await wait(1000);
  expect(ext.connected).toBe(true);
  // This is the cloud's message that the machine was unbound. The cloud no longer serves it
  // afterwards, so the job can be followed over the LAN only, and the manager has to find it there
  // although it has left the account.
  const unbound = { type: 'request', url: '/v1/cloud/device/bind', data: { isBind: 0 } };
  cloud.links[0]!.say('1', unbound);
  machines[A]!.isPluggedIn = true;
  await wait(30_000);
  expect(ext.connector).toMatchObject({ isLocalConnected: true, isCloudConnected: false });
  ext.hasJob = job.state.isProcessing = false;
  await wait(10_000);
  expect(ext.connected).toBe(false);
});

test('a disconnected machine that the cloud still reaches is shown as connected, and is not reconnected once it was away', async () => {
  const { manager, tap, setCloud, wait } = await createWorld(twoMachines());
  setCloud(true);
  const ext = await tap();
  manager.closeConnect('LR330:SNA');
  const status = { connected: true, localConnected: false, cloudConnected: true };
  expect(manager.connectStatus['LR330:SNA']).toMatchObject(status);
  // The disconnect has closed the LAN link, but the cloud link doesn't belong to it. Showing the
  // machine as gone would be wrong while the cloud still delivers its state.
  expect([ext.connected, manager.connected.value, manager.hasConnected.value]).toEqual([true, true, true]);

  // The cloud loses the machine and finds it again without any time in between. The loss alone has
  // to end the connection, as the disconnected machine is not wanted any more and its return must
  // not revive it.
  setCloud(false);
  setCloud(true);
  await wait(60_000);
  expect([ext.connected, manager.connected.value, manager.hasConnected.value]).toEqual([false, false, false]);
  expect([manager.connectStatus, ext.connector?.isCloudConnected]).toEqual([{}, false]);
});

test.each([
  ['lacks it', [], 0],
  ['still has it as offline', [{ id: '1', isOnline: false }], 0],
  ['and those of an hour lack it', [], 3_600_000],
])(
  'a machine at work that only the cloud reaches is connected again, though the first list %s',
  async (_, late, ms) => {
    const machines = twoMachines();
    machines[A]!.isPluggedIn = false;
    const { cloud, rows, tap, setCloud, wait } = await createWorld(machines);
    setCloud(true);
    const ext = Object.assign(await tap(), { hasJob: true });
    await wait(60_000);
    // The phone changes its network.
    cloud.bound = late;
    cloud.links.at(-1)!.drop();
    await wait(2000);
    await cloud.links.at(-1)!.accept();
    // The rows with 0 ms check the first list after the network change, the last one an hour of
    // lists without the machine. In all three the job keeps the machine wanted, so the list that
    // has it online again is enough to connect it.
    await wait(ms);
    expect(ext.connected).toBe(false);
    cloud.bound = [{ ...rows[0]!, isOnline: true }];
    await wait(30_000);
    expect(ext.connected).toBe(true);
  },
);

test('after a change between LAN and cloud an extension starts again with the protocol of that link', async () => {
  const machines = twoMachines();
  const { manager, tap, takeLog, setCloud, wait } = await createWorld(machines);
  machines[A]!.isNewProtocol = false;
  machines[A]!.isPluggedIn = false;
  setCloud(true);
  await tap();
  takeLog();
  machines[A]!.isPluggedIn = true;
  await wait(10_000);
  // The machine speaks the old protocol on the LAN, while the cloud link uses the new one. An
  // extension that was set up for one can't go on with the other, so it is ended and initialised
  // again. Losing the LAN below goes the same way in the other direction.
  expect(takeLog()).toEqual(['SNA gone', 'SNA init by the old protocol', 'SNA connected']);
  expect(manager.connectStatus['LR330:SNA']).toMatchObject({ localConnected: true, cloudConnected: true });
  machines[A]!.unplug();
  await wait(1000);
  expect(takeLog()).toEqual(['SNA gone', 'SNA init', 'SNA connected']);
  expect([manager.connected.value, manager.hasConnected.value]).toEqual([true, true]);
});

test('a machine is asked for its state when it joins the LAN late or goes on through the cloud alone', async () => {
  const machines = twoMachines();
  const { world, tap, takeLog, setCloud, wait } = await createWorld(machines);
  machines[A]!.isPluggedIn = false;
  setCloud(true);
  await tap();
  takeLog();
  machines[A]!.isPluggedIn = true;
  // The machine's first answer gets lost.
  world.readMore = vi.fn(async () => {}).mockRejectedValueOnce(new Error('timeout'));
  await wait(10_000);
  // The first reading fails and is repeated, which gives two entries for one change of the link.
  // There is no new start, as this machine has the same protocol on both links.
  expect(takeLog()).toEqual(['SNA read anew', 'SNA read anew']);
  machines[A]!.unplug();
  await wait(1000);
  expect(takeLog()).toEqual(['SNA read anew']);
});

test('a machine that joins the LAN while it is read through the cloud is also asked over the LAN', async () => {
  const machines = twoMachines();
  const { world, tap, takeLog, setCloud, wait } = await createWorld(machines);
  machines[A]!.isPluggedIn = false;
  setCloud(true);
  // The reading through the cloud lasts until 10 s, and the LAN is back from 1 s on. The change
  // therefore falls into the start, and must be remembered until the extension can be asked again.
  world.readDevice = () => new Promise((resolve) => setTimeout(resolve, 10_000));
  const tapped = tap();
  await wait(1000);
  machines[A]!.isPluggedIn = true;
  await wait(20_000);
  await tapped;
  expect(takeLog()).toContain('SNA read anew');
});

test.each([
  ['readDevice', ['SNA init', 'SNA connected']],
  ['readMore', ['SNA read anew']],
] as const)('a start that fails through the cloud (%s) is repeated over the LAN', async (step, log) => {
  const machines = twoMachines();
  const { world, manager, tap, takeLog, setCloud, wait } = await createWorld(machines);
  machines[A]!.isPluggedIn = false;
  const ext = await tap();
  await wait(6500);
  world[step] = () => Promise.reject(new Error('the machine does not answer yet'));
  setCloud(true);
  // The next search on the LAN comes before the next reconnect, and cancels it.
  await wait(4700);
  // Drops what the failed start has logged. What follows shows how much is repeated: after a
  // failure in readDevice the whole start, after one in readMore just the reading, as the
  // extension counted as started by then.
  takeLog();
  world[step] = async () => {};
  machines[A]!.isPluggedIn = true;
  await wait(60_000);
  expect([takeLog(), manager.connectedExts.size, ext.connected]).toEqual([log, 1, true]);
});

test('a machine that was off when it was tapped is started with the protocol that it speaks when it is on', async () => {
  const machines = twoMachines();
  const { tap, takeLog, wait } = await createWorld(machines);
  Object.assign(machines[A]!, { isPluggedIn: false, isNewProtocol: false });
  await tap();
  takeLog();
  machines[A]!.isPluggedIn = true;
  await wait(10_000);
  expect(takeLog()).toEqual(['SNA init by the old protocol', 'SNA connected']);
});

test('a disconnect wins over the connect that it meets', async () => {
  const machines = twoMachines();
  const { manager, tap, wait } = await createWorld(machines);
  machines[A]!.delay = 1000;
  const attempt = expect(tap()).rejects.toThrow('连接已被取消或被设备拒绝');
  await wait(500);
  manager.forgetDevice('1');
  await wait(60_000);
  await attempt;
  expect([manager.currentInstanceId.value, manager.hasConnected.value]).toEqual(['', false]);
  // The machine would have answered at 1000 ms, after the removal at 500 ms. Its late answer must
  // not leave an open connection, nor a timer that tries again.
  expect([machines[A]!.connector!.isConnected, vi.getTimerCount()]).toEqual([false, 0]);
});

test('a machine that is disconnected while its extension is loaded is not started through the cloud', async () => {
  const { extensions, manager, setCloud, tap, takeLog } = await createWorld(twoMachines());
  setCloud(true);
  const load = extensions.loadExt.bind(extensions);
  // Puts the disconnect exactly into the loading of the extension. The cloud reaches the machine
  // all the time, so the manager has to check again after loading whether the machine is still
  // wanted; the empty log proves that not even an init took place.
  vi.spyOn(extensions, 'loadExt').mockImplementation((instanceId) => {
    manager.closeConnect(instanceId);
    return load(instanceId);
  });
  await expect(tap()).rejects.toThrow('取消');
  expect(takeLog()).toEqual([]);
});

test('a tap after the disconnect connects again, also while the first attempt still runs', async () => {
  const machines = twoMachines();
  const { connections, manager, rows, tap, wait } = await createWorld(machines);
  machines[A]!.delay = 1000;
  void tap();
  await wait(500);
  // Ends the running attempt on the connection itself, and the next tap follows without a pause.
  // The first attempt is still due at 1000 ms, and its end must not undo what the second tap asked
  // for.
  connections.getDeviceConnection(rows[0]!)!.disconnect('userInitiated');
  void tap();
  await wait(2000);
  expect([manager.connected.value, manager.currentInstanceId.value]).toEqual([true, 'LR330:SNA']);
});

test('a machine that is lost while its extension starts does not look connected', async () => {
  const machines = twoMachines();
  const { world, manager, tap, wait } = await createWorld(machines);
  // The link breaks in the middle of the start, after the LAN connect has succeeded. The tap still
  // returns the extension instead of failing, but with connected false, and the ordinary reconnect
  // takes over from there.
  world.readDevice = async () => machines[A]!.unplug();
  const ext = await tap();
  expect([ext.connected, manager.connected.value, manager.hasConnected.value]).toEqual([false, false, false]);

  world.readDevice = async () => {};
  machines[A]!.isPluggedIn = true;
  await wait(5000);
  expect([ext.connected, manager.hasConnected.value]).toEqual([true, true]);
});

test('a machine that the cloud loses and finds again while its extension starts is started again', async () => {
  const machines = twoMachines();
  const { manager, world, setCloud, tap, wait } = await createWorld(machines);
  machines[A]!.isPluggedIn = false;
  setCloud(true);
  world.readDevice = () => new Promise((resolve) => setTimeout(resolve, 2000));
  const tapped = tap();
  await wait(500);
  // Gone and back within the same moment, so the state afterwards equals the state before. A start
  // that compared only these two would miss the gap; it has to notice the change itself and begin
  // anew, while the tap goes on waiting.
  setCloud(false);
  setCloud(true);
  await wait(10_000);
  const { connected } = await tapped;
  expect([manager.connected.value, connected]).toEqual([true, true]);
});

test('an extension that starts through the cloud is told that the LAN has come back meanwhile', async () => {
  const machines = twoMachines();
  const { world, tap, setCloud, wait } = await createWorld(machines);
  machines[A]!.isPluggedIn = false;
  const ext = await tap();
  // The start now takes 20 s, and the LAN returns after a tenth of a second of it. The device info
  // first shows the cloud alone and must be brought up to date later, though the extension was
  // busy when the link changed.
  world.readMore = () => new Promise((resolve) => setTimeout(resolve, 20_000));
  setCloud(true);
  await wait(100);
  expect(ext.deviceInfo).toMatchObject({ localConnected: false, cloudConnected: true });
  machines[A]!.isPluggedIn = true;
  await wait(60_000);
  expect(ext.deviceInfo).toMatchObject({ localConnected: true, cloudConnected: true });
});

test('a background attempt never takes the current device', async () => {
  const machines = twoMachines();
  const { rows, manager, tap, takeLog, wait } = await createWorld(machines);
  await tap(rows[0]);
  machines[A]!.unplug();
  machines[A]!.isPluggedIn = true;
  // The reconnect of the first machine begins now and ends at 1000 ms. The user turns to the
  // second one at 500 ms, so the background attempt finishes after his tap. The log then shows a
  // start without an activation.
  machines[A]!.delay = 1000;
  await wait(500);
  await tap(rows[1]);
  takeLog();
  await wait(1000);
  expect(takeLog()).toEqual(['SNA init', 'SNA connected']);
  expect(manager.currentInstanceId.value).toBe('LR330:SNB');
});

test('a machine that can’t be reached becomes the current one, and starts once it is there', async () => {
  const machines = twoMachines();
  const { manager, tap, takeLog, setCloud } = await createWorld(machines);
  machines[A]!.isPluggedIn = false;
  expect((await tap()).connected).toBe(false);
  expect([manager.currentInstanceId.value, manager.hasConnected.value]).toEqual(['LR330:SNA', false]);
  takeLog();
  setCloud(true);
  // Advancing by zero runs the promises and the timers that are due without moving the clock. The
  // extension has to start directly when the cloud reports the machine, not at the next regular
  // attempt.
  await vi.advanceTimersByTimeAsync(0);
  expect(takeLog()).toEqual(['SNA init', 'SNA connected']);
  expect([manager.connected.value, manager.hasConnected.value]).toEqual([true, true]);
});

test('an extension that cannot read its device fails the tap and leaves no connection behind', async () => {
  const machines = twoMachines();
  const { world, manager, tap } = await createWorld(machines);
  // Unlike a machine that is merely unreachable, whose tap gives an extension that isn't
  // connected, a reachable one that can't be read makes the tap fail. Its open link is then of no
  // use and has to be closed, without a timer for another attempt.
  world.readDevice = () => Promise.reject(new Error('no device info'));
  await expect(tap()).rejects.toThrow('no device info');
  expect([manager.currentInstanceId.value, machines[A]!.connector!.isConnected]).toEqual(['', false]);
  expect(vi.getTimerCount()).toBe(0);
});

test('a machine whose extension has another id than its registry entry is reconnected, too', async () => {
  const machines = { [A]: new FakeMachine('LR310', 'SNA') };
  const { manager, extensions, tap, wait } = await createWorld(machines);
  const ext = await tap();
  // Several names lead to one object: the extension calls itself QB7, yet it is also found by the
  // model LR310 and by a further name. Reconnecting has to go through such a lookup, as comparing
  // the plain ids would miss the machine.
  expect(await extensions.load('LR310', 'SNA')).toBe(ext);
  expect(extensions.ext('Sablo:SNA')).toBe(ext);
  machines[A]!.unplug();
  machines[A]!.isPluggedIn = true;
  await wait(1);
  expect([ext.instanceId, manager.connected.value]).toEqual(['QB7:SNA', true]);
});

test('a machine that has changed its address is connected there, and its old connection is closed', async () => {
  const machines = twoMachines();
  const { manager, connections, rows, tap, takeLog, wait } = await createWorld(machines);
  await tap();
  const old = machines[A]!.connector!;
  machines[B] = new FakeMachine('LR330', 'SNA');
  rows[0]!.ip = B;
  takeLog();
  machines[A]!.unplug();
  await wait(1);
  expect([manager.connected.value, old.isConnected, machines[B].connects]).toEqual([true, false, 1]);
  // The keys consist of the address and the row's id, so a move changes the key. Exactly one entry
  // may remain, otherwise the same extension would be listed at both addresses.
  expect([...manager.connectedExts.keys()]).toEqual([`${B}-1`]);
  // Asks with the old address and still gets true: that a machine is wanted is tied to its id and
  // survives the move.
  expect(connections.isWanted({ id: '1', ip: A })).toBe(true);
});

test('an alarm that comes through the cloud is heard while the machine is being connected at its new address', async () => {
  const machines = twoMachines();
  const { cloud, rows, setCloud, tap, wait } = await createWorld(machines);
  setCloud(true);
  const heard = vi.fn();
  // The handler sits on the connector of the old address. The connect to the new one takes 3 s and
  // the alarm comes after 1 s, so the old connector must go on passing messages until the new one
  // has taken over.
  Object.assign((await tap()).connector!, { mqttMessageHandler: heard });
  machines[B] = Object.assign(new FakeMachine('LR330', 'SNA'), { delay: 3000 });
  rows[0]!.ip = B;
  void tap();
  await wait(1000);
  cloud.links[0]!.say('1', { type: 'request', method: 'REPORT', data: { level: 'notice', module: 'FLAME' } });
  expect(heard).toHaveBeenCalledOnce();
});

test.each([[[false, true]], [[true]], [[]]])(
  'a machine that moves before the loss of its link is noticed is found at its new address (%j)',
  async (notices) => {
    const machines = twoMachines();
    const { cloud, setCloud, tap, wait } = await createWorld(machines);
    setCloud(true);
    const ext = await tap();
    const info = { deviceCode: 'LR330', sn: 'SNA', ip: { 'wlan0-ip': B } };
    // The reply is nested, with a code for the cloud's answer around another one for the
    // machine's. The inner data names the model, the serial number and the new address.
    cloud.requestDevice.mockResolvedValue({ code: 0, data: { code: 0, data: info } });
    machines[B] = new FakeMachine('LR330', 'SNA');
    // The three rows stand for a loss and a return, a return alone, and no notice at all. As the
    // last one shows, the manager can't rely on a notice from the cloud and must ask for the
    // address once the LAN link breaks.
    for (const isOnline of notices) setCloud(isOnline);
    await wait(1000);
    machines[A]!.unplug();
    await wait(10_000);
    expect([machines[B].connects, ext.connector?.isLocalConnected]).toEqual([1, true]);
  },
);

test('a connection that has followed its machine to a new address survives later taps, whatever address they name', async () => {
  const C = '10.0.0.3';
  const machines: Record<string, FakeMachine> = twoMachines();
  const { cloud, manager, rows, setCloud, tap, takeLog, wait } = await createWorld(machines);
  setCloud(true);
  await tap();
  const old = { ...rows[0]! };
  await tap(rows[1]);
  machines[C] = new FakeMachine('LR330', 'SNA');
  // The machine itself reports its new address through the cloud. The connection moves to C
  // because of this message, while the copy of the row taken above still names the old address.
  const data = { level: 'notice', info: { ip: { 'wlan0-ip': C } } };
  cloud.links[0]!.say('1', { type: 'request', method: 'REPORT', url: '/device/info', data });
  await wait(10_000);
  takeLog();
  await expect(manager.connectExt(rows[0]!, 'LR330:OTHER')).rejects.toThrow();
  // The taps name the current row, the address before the move and one that was never in use;
  // afterwards the address is even empty. None of them may replace the working connection, so the
  // machine at C counts a single connect.
  for (const row of [rows[0]!, { ...old }, { ...old, ip: '10.0.0.4' }]) await tap(row);
  rows[0]!.ip = '';
  await tap();
  expect([machines[C].connects, machines[C].connector!.isConnected]).toEqual([1, true]);
  // SNB was the current machine before, which gives the one change in the log. The taps after the
  // first find the machine current and add nothing.
  expect(takeLog()).toEqual(['SNB inactive', 'SNA has the project', 'SNA active']);
});

test('a machine that was connected by a copy of its row is reconnected at the address that it reports', async () => {
  const machines = twoMachines();
  const { cloud, rows, setCloud, tap, wait } = await createWorld(machines);
  setCloud(true);
  // The tap gets a copy, so a change to the shared row would not reach the object that the
  // connection was made with. The reported address has to find its way to the reconnect
  // nevertheless.
  const ext = await tap({ ...rows[0]! });
  machines[B] = new FakeMachine('LR330', 'SNA');
  const data = { level: 'notice', info: { ip: { 'wlan0-ip': B } } };
  cloud.links[0]!.say('1', { type: 'request', method: 'REPORT', url: '/device/info', data });
  machines[A]!.isPluggedIn = false;
  await wait(10_000);
  expect([ext.connector?.isLocalConnected, ext.deviceInfo.connectIdentity]).toEqual([true, B]);
});

test('a tap with an old address also connects the machine over the LAN', async () => {
  const machines = twoMachines();
  const { cloud, setCloud, tap, wait } = await createWorld(machines);
  const info = { deviceCode: 'LR330', sn: 'SNA', ip: { 'wlan0-ip': B } };
  // The row still has the address A, where the machine is off. The cloud can reach the machine and
  // gives B as its address, which lets the manager add the LAN link after the tap.
  cloud.requestDevice.mockResolvedValue({ code: 0, data: { code: 0, data: info } });
  machines[A]!.isPluggedIn = false;
  machines[B] = new FakeMachine('LR330', 'SNA');
  setCloud(true);
  const ext = await tap();
  await wait(10_000);
  expect([ext.connector?.isLocalConnected, ext.deviceInfo.connectIdentity]).toEqual([true, B]);
});

test.each([
  ['is in the Wi-Fi of the guests as well', '192.168.9.4', B],
  ['has its Wi-Fi off, and gets another address', '0.0.0.0', '10.0.0.3'],
])('a machine on Ethernet that %s is back on the LAN after a gap', async (_, wifi, address) => {
  const machines: Record<string, FakeMachine> = { [B]: new FakeMachine('LR330', 'SNA') };
  const { cloud, setCloud, tap, wait } = await createWorld(machines);
  const info = { deviceCode: 'LR330', sn: 'SNA', ip: { 'wlan0-ip': wifi, 'eth0-0-ip': address } };
  cloud.requestDevice.mockResolvedValue({ code: 0, data: { code: 0, data: info } });
  setCloud(true);
  const ext = await tap();
  machines[B]!.unplug();
  await wait(10_000);
  machines[address] = new FakeMachine('LR330', 'SNA');
  await tap();
  await wait(10_000);
  expect([ext.connector?.isLocalConnected, ext.deviceInfo.connectIdentity]).toEqual([true, address]);
});

test('two machines that exchange their addresses are led at their new ones', async () => {
  const machines = twoMachines();
  const { cloud, setCloud, tap, wait } = await createWorld(machines);
  const ext = await tap();
  machines[A]!.unplug();
  await wait();
  const info = { deviceCode: 'LR330', sn: 'SNA', ip: { 'wlan0-ip': B } };
  cloud.requestDevice.mockResolvedValue({ code: 0, data: { code: 0, data: info } });
  // The new values are read before the map is changed, so SNB really moves to A while SNA appears
  // at B. At the old address a machine does answer, but with another serial number, and it must
  // not be taken for the lost one.
  Object.assign(machines, { [A]: machines[B], [B]: new FakeMachine('LR330', 'SNA') });
  setCloud(true);
  await wait(10_000);
  expect([ext.connector?.isLocalConnected, ext.deviceInfo.connectIdentity]).toEqual([true, B]);
});

test.each([false, true])(
  'a machine is found at its new address without the cloud (another one has the old: %s)',
  async (isTaken) => {
    const machines = twoMachines();
    const { manager, rows, tap, wait } = await createWorld(machines);
    const ext = await tap({ ...rows[0]! });
    const other = machines[B]!;
    machines[A]!.unplug();
    await wait(5000);
    machines[B] = new FakeMachine('LR330', 'SNA');
    if (isTaken) machines[A] = other;
    await wait(15_000);
    expect([manager.connected.value, ext.deviceInfo.connectIdentity]).toEqual([true, B]);
    // The tap was made with a copy of the row, yet the shared row has the new address as well, so
    // that the next tap from the list goes to the right place.
    expect([[...manager.connectedExts.keys()], rows[0]!.ip]).toEqual([[`${B}-1`], B]);
    const { connector } = machines[B];
    // Names the address that may belong to the other machine by now. The connection at B must
    // survive this and be reused, hence the single connect.
    await tap({ ...rows[0]!, ip: A });
    expect([connector?.isConnected, machines[B].connects]).toEqual([true, 1]);
  },
);

test('two lasers at work that exchange their addresses are both found without the cloud', async () => {
  const machines = twoMachines();
  const { rows, tap, wait } = await createWorld(machines);
  const exts = [await tap(rows[0]), await tap(rows[1])];
  for (const ext of exts) Object.assign(ext, { hasJob: true });
  for (const machine of Object.values(machines)) machine.unplug();
  await wait(3000);
  Object.assign(machines, { [A]: new FakeMachine('LR330', 'SNB'), [B]: new FakeMachine('LR330', 'SNA') });
  await wait(20_000);
  // Each address answers, but with the serial number of the other laser. The extensions must end
  // up with the addresses exchanged, each still bound to its own machine.
  expect(exts.map((ext) => ext.connected && ext.deviceInfo.connectIdentity)).toEqual([B, A]);
});

test('a machine that refuses the app is not asked again at its other address', async () => {
  const machines = { [A]: new FakeMachine('LR330', 'SNA'), [B]: new FakeMachine('LR330', 'SNA') };
  const { tap, wait } = await createWorld(machines);
  await tap();
  // The same machine has two addresses here. The refusal at A counts for the machine, not for the
  // address, so trying B would just ask the same question again; its counter stays at 0.
  for (const machine of Object.values(machines)) machine.needsButton = true;
  machines[A].unplug();
  machines[A].isPluggedIn = true;
  await wait(60_000);
  expect([machines[A].connects, machines[B].connects]).toEqual([2, 0]);
});

test('a connect by address alone takes the machine that has the address now, not one that is off', async () => {
  const { manager, rows } = await createWorld(twoMachines());
  // Both rows now claim the address B, the first from an old entry. Being online decides between
  // them, not the order in the list.
  Object.assign(rows[0]!, { ip: B });
  Object.assign(rows[1]!, { isOnline: true });
  expect((await manager.connectExtSimple({ ip: B })).instanceId).toBe('LR330:SNB');
});

test('a tap on a machine that is just being found at its new address connects it', async () => {
  const machines = twoMachines();
  const { world, manager, tap, wait } = await createWorld(machines);
  const ext = await tap();
  await wait(60_000);
  machines[B] = new FakeMachine('LR330', 'SNA');
  // The search for the address takes 1 s and the tap comes after half of it. The tap must join
  // what is under way, which gives the same extension and one connect instead of two.
  world.findAddress = async () => {
    await sleep(1000);
    return B;
  };
  machines[A]!.unplug();
  await wait(500);
  const next = tap();
  await wait(5000);
  expect([await next, manager.connected.value, machines[B].connects]).toEqual([ext, true, 1]);
});

test('a machine that reports an address where nothing answers is found at its old one', async () => {
  const machines = twoMachines();
  const { world, manager, tap, wait } = await createWorld(machines);
  await tap();
  // Nothing is entered at this address in the map. If the manager trusted the report alone, it
  // would never return to A, where the machine answers again after half a minute.
  world.findAddress = async () => '10.0.0.3';
  machines[A]!.unplug();
  await wait(30_000);
  machines[A]!.isPluggedIn = true;
  await wait(5000);
  expect(manager.connected.value).toBe(true);
});

test('a machine that changes its address while its extension starts fails no tap', async () => {
  const machines = twoMachines();
  const { world, rows, manager, tap, wait } = await createWorld(machines);
  world.readMore = () => new Promise((resolve) => setTimeout(resolve, 1000));
  const first = tap();
  await wait(500);
  machines[B] = new FakeMachine('LR330', 'SNA');
  // The first tap is still reading the machine for another half second when the second one names a
  // new address. Moving the connection must not break off the first tap: both have to give the
  // same connected extension.
  const second = tap({ ...rows[0]!, ip: B });
  await wait(60_000);
  expect([await first, manager.connected.value]).toEqual([await second, true]);
});

test('a machine that refuses the app at its new address does not count as connected', async () => {
  const machines = twoMachines();
  const { manager, rows, setCloud, tap, wait } = await createWorld(machines);
  machines[A]!.isPluggedIn = false;
  setCloud(true);
  const ext = await tap();
  machines[B] = Object.assign(new FakeMachine('LR330', 'SNA'), { owner: 'somebody else' });
  rows[0]!.ip = B;
  // The outcome of this tap is left open, and its possible failure is caught, as the check
  // concerns the state afterwards. Although the cloud still reaches the machine, the refusal at
  // the new address has to end the connection.
  await tap().catch(() => undefined);
  await wait(10_000);
  expect([ext.connected, manager.connected.value, manager.connectedExts.size]).toEqual([false, false, 0]);
});

test('a machine on the USB cable that does not answer on the LAN does not count as connected', async () => {
  const USB = '172.25.3.1';
  const machines = { ...twoMachines(), [USB]: new FakeMachine('LR330', 'SNA') };
  const { manager, rows, tap, wait } = await createWorld(machines);
  machines[A]!.isPluggedIn = false;
  const ext = await tap({ ...rows[0]!, id: USB, ip: USB, usbIp: USB, isBind: false });
  // The second tap takes the bound row instead of the row of the cable, so it asks for the LAN
  // address, where the machine is off. The extension must then not go on looking connected because
  // of its former cable link.
  await tap();
  await wait(10_000);
  expect([ext.connected, manager.connectedExts.size]).toEqual([false, 0]);
});

test('a disconnect wins over the reconnect at a new address', async () => {
  const machines = twoMachines();
  const { manager, rows, tap, wait } = await createWorld(machines);
  await tap();
  machines[B] = Object.assign(new FakeMachine('LR330', 'SNA'), { delay: 1000 });
  rows[0]!.ip = B;
  machines[A]!.unplug();
  await wait(500);
  manager.closeConnect('LR330:SNA');
  await wait(60_000);
  // The one connect had started before the disconnect at 500 ms and would have succeeded at 1000
  // ms. It may not be repeated, and its late success has to be closed again.
  expect([machines[B].connects, machines[B].connector!.isConnected]).toEqual([1, false]);
  expect([manager.connected.value, vi.getTimerCount()]).toEqual([false, 0]);
});

test('a machine on the USB port goes on over the network when its cable is pulled, and back', async () => {
  const USB = '172.25.3.1';
  const machines = { [A]: new FakeMachine('LR330', 'SNA'), [USB]: new FakeMachine('LR330', 'SNA') };
  const { list, manager, rows, tap, wait } = await createWorld(machines);
  const [bound] = rows.splice(0);
  const usbRow = { ...bound!, id: USB, ip: USB, usbIp: USB, isBind: false };
  Object.assign(list, { allDevices: [usbRow, bound], usbIp: USB, usbDeviceInfo: { snCode: 'SNA' } });
  const ext = await tap(usbRow);
  expect([ext.connector?.isLocalConnected, machines[A]!.connects]).toEqual([true, 0]);

  Object.assign(list, { allDevices: [bound], usbIp: '', usbDeviceInfo: undefined });
  machines[USB]!.unplug();
  await wait(1);
  // The cable's row had its own id, but the extension goes on under the bound row with the id 1
  // and the LAN address. When the cable is back, just the address changes; the id stays that of
  // the bound row, so one entry remains for the machine.
  expect([ext.connected, ext.deviceInfo.id, ext.deviceInfo.connectIdentity]).toEqual([true, '1', A]);

  Object.assign(list, { allDevices: [usbRow, bound], usbIp: USB, usbDeviceInfo: { snCode: 'SNA' } });
  machines[USB]!.isPluggedIn = true;
  machines[A]!.unplug();
  await wait(1);
  expect([ext.connected, ext.deviceInfo.id]).toEqual([true, '1']);
  expect(ext.deviceInfo.connectIdentity).toBe(USB);
  expect(manager.connectedExts.size).toBe(1);
});

/** A machine that only the cloud reaches, and then also a cable. */
async function plugInLate(isWorking = true) {
  const USB = '172.25.3.1';
  const machines = { [A]: new FakeMachine('LR330', 'SNA'), [USB]: new FakeMachine('LR330', 'SNA') };
  machines[A]!.isPluggedIn = false;
  // With isWorking false the list will name a cable on which nothing answers. That is the case of
  // a cable that is pulled out before a connection over it has succeeded.
  machines[USB]!.isPluggedIn = isWorking;
  const world = await createWorld(machines);
  const { list, rows, setCloud, tap, wait } = world;
  const [bound] = rows.splice(0);
  list.allDevices = [bound!];
  setCloud(true, bound);
  const ext = await tap(bound);
  await wait(10_000);
  expect(ext.deviceInfo).toMatchObject({ localConnected: false, cloudConnected: true });
  // Nothing was tapped here: the list merely tells that a machine with this serial number hangs on
  // the cable. The manager has to notice that it is the one it leads through the cloud.
  Object.assign(list, { usbIp: USB, usbDeviceInfo: { snCode: 'SNA' } });
  await wait(10_000);
  return { ...world, USB, machines, ext };
}

test('a machine that only the cloud reaches goes on over its cable once that is plugged in', async () => {
  const { ext, USB } = await plugInLate();
  expect(ext.deviceInfo).toMatchObject({ localConnected: true, cloudConnected: true, connectIdentity: USB });
});

test('a machine whose cable is pulled out before it is connected over it is found in the network again', async () => {
  const { ext, list, machines, wait } = await plugInLate(false);
  // The list forgets the cable before any connection over it has succeeded. The manager must drop
  // that address and look on the LAN again, instead of trying the dead cable further.
  Object.assign(list, { usbIp: '', usbDeviceInfo: undefined });
  machines[A]!.isPluggedIn = true;
  await wait(10_000);
  expect(ext.deviceInfo).toMatchObject({ localConnected: true, cloudConnected: true, connectIdentity: A });
});

test.each([
  ['at work', 'before', 'LAN'],
  ['at work', 'before', 'cable'],
  ['at work', 'behind', 'LAN'],
  ['between two steps of its job', 'behind', 'LAN'],
])(
  'a machine that is lost %s, %s the next tap, is reconnected so that it can be stopped (%s)',
  async (work, when, road) => {
    const USB = '172.25.3.1';
    const machines = { ...twoMachines(), [USB]: new FakeMachine('LR330', 'SNA') };
    const { list, manager, rows, tap, wait } = await createWorld(machines);
    const [first, second] = rows.splice(0);
    list.allDevices = [first!, second!];
    const isOnCable = road === 'cable';
    const ext = await tap(isOnCable ? { ...first!, id: USB, ip: USB, usbIp: USB, isBind: false } : first);
    // Either mark makes the machine one that is at work: a running job, or a pause between two
    // steps of it. In both the laser may go on, so the machine stays wanted although the user has
    // moved to another.
    Object.assign(ext, work === 'at work' ? { hasJob: true } : { isHeadAtJob: true });
    const lose = () => machines[isOnCable ? USB : A]!.unplug();
    if (when === 'before') lose();
    await tap(second);
    if (when === 'behind') lose();
    await wait(3000);
    // The machine returns on the LAN in every row, also if it was lost on the cable. The manager
    // therefore has to get from the cable's row to the bound row of the same serial number.
    machines[A]!.isPluggedIn = true;
    await wait(10_000);
    expect([ext.connected, manager.currentInstanceId.value]).toEqual([true, 'LR330:SNB']);
    machines[A]!.unplug();
    // A sign-out ends even this claim. The machine is back directly afterwards, and neither a
    // connection nor a timer may result from it.
    manager.leaveAccount();
    machines[A]!.isPluggedIn = true;
    await wait(10_000);
    expect([ext.connected, vi.getTimerCount()]).toEqual([false, 0]);
  },
);

test('a machine that was lost at work is reconnected, but does not become the current one', async () => {
  const machines = twoMachines();
  const { manager, rows, tap, wait } = await createWorld(machines);
  const ext = Object.assign(await tap(), { hasJob: true });
  await tap(rows[1]);
  machines[A]!.unplug();
  // The job is what makes the difference: without one, this call ends the reconnects of a lost
  // machine, as tested above. Here the machine comes back, but no one is the current one any more,
  // and it must not take that place.
  manager.clearDevice();
  machines[A]!.isPluggedIn = true;
  await wait(10_000);
  expect([ext.connected, manager.currentInstanceId.value]).toEqual([true, '']);
});

test('orders for a machine that was on the USB cable never reach the next machine on that cable', async () => {
  const USB = '172.25.3.1';
  const machines = { [USB]: new FakeMachine('LR330', 'SNA') };
  const { rows, tap, wait } = await createWorld(machines);
  const row = { ...rows[0]!, id: USB, usbIp: USB, isBind: false };
  const first = await tap(row);
  machines[USB]!.unplug();
  machines[USB] = new FakeMachine('LR330', 'SNB');
  // The address is the same, the serial number is not. The first extension must not take the new
  // link for its own, or a command meant for SNA would start something on SNB.
  const next = await tap({ ...row, sn: 'SNB' });
  await wait(10_000);
  expect([first, next].map(({ connector }) => connector!.isLocalConnected)).toEqual([false, true]);
});

test('a machine that was lost at work does not interrupt the next one on its USB cable', async () => {
  const USB = '172.25.3.1';
  const machines = { [USB]: new FakeMachine('LR330', 'SNA') };
  const { list, rows, tap, wait } = await createWorld(machines);
  // Changes the machine at the cable's address together with what the list tells about it, so that
  // both agree. The returned row has the cable's address as its id, hence the id alone doesn't
  // tell the two machines apart.
  const plugIn = (sn: string) => {
    const row = { ...rows[0]!, sn, id: USB, usbIp: USB, isBind: false };
    machines[USB] = new FakeMachine('LR330', sn);
    Object.assign(list, { allDevices: [row], usbIp: USB, usbDeviceInfo: { snCode: sn } });
    return row;
  };
  const first = Object.assign(await tap(plugIn('SNA')), { hasJob: true });
  machines[USB].unplug();
  const next = await tap(plugIn('SNB'));
  await wait(10_000);
  // SNA is still wanted because of its job, but its reconnect must not go to the cable while SNB
  // is there. The one connect counted on SNB is its own tap. SNA is connected again once its
  // serial number is back on the cable.
  expect([first.connected, next.connected, machines[USB].connects]).toEqual([false, true, 1]);
  machines[USB].unplug();
  plugIn('SNA');
  await wait(10_000);
  expect(first.connected).toBe(true);
});

test('when an address gets another machine, a refusal to the former one does not count for the new one', async () => {
  const machines = twoMachines();
  const { rows, connections, tap, wait } = await createWorld(machines);
  Object.assign(machines[A]!, { sn: 'SNB', owner: '2', delay: 100 });
  rows[1]!.ip = A;
  // Both taps go to address A at nearly the same time, and each may fail, so the failures are
  // caught at once. Just the row that fits the machine with the serial number SNB may stay wanted
  // afterwards.
  const taps = [tap(rows[0]), tap(rows[1])].map((ext) => ext.catch(() => undefined));
  await wait(1000);
  await Promise.all(taps);
  expect(rows.map((row) => connections.isWanted(row))).toEqual([false, true]);
});

test('a connect fails when another machine answers than the expected one, which stays connected if it was', async () => {
  const { manager, rows, tap, wait, connections } = await createWorld(twoMachines());
  // Expects an extension that this machine doesn't have. Before any tap the failed connect must
  // leave nothing behind. Later SNA is connected in the background, and the same failure must not
  // cost it its connection.
  const connectOther = () =>
    expect(manager.connectExt(rows[0]!, 'LR330:OTHER')).rejects.toThrow('设备重连失败：实例ID不匹配');
  await connectOther();
  expect(manager.hasConnected.value).toBe(false);
  const atWork = await tap(rows[0]);
  await tap(rows[1]);
  await connectOther();
  await wait(1000);
  expect([atWork.connected, connections.isWanted(rows[0]!)]).toEqual([true, true]);
  await expect(manager.connectExtSimple({})).rejects.toThrow('ip 和 id 不能同时为空');
  await expect(manager.connectExtSimple({ id: 'x', ip: '' })).rejects.toThrow('设备不存在');
});

test('a tap shows the button prompt that a background connect could not show', async () => {
  const machines = twoMachines();
  const { connections, tap, wait } = await createWorld(machines);
  Object.assign(machines[A]!, { needsButton: true, delay: 100 });
  // This connect was not made by the user, so it fails on a machine that wants its button. The tap
  // starts while it is still running, within its 100 ms, and must not inherit the refusal but ask
  // again with the prompt.
  const refused = expect(connections.getOrCreateConnection(A)).rejects.toThrow();
  const ext = tap();
  await wait(500);
  await refused;
  expect((await ext).connected).toBe(true);
});

test('a tap during a refused background connect keeps the connection', async () => {
  const machines = twoMachines();
  const { rows, connections, tap, wait } = await createWorld(machines);
  Object.assign(machines[A]!, { needsButton: true, delay: 100 });
  // The refusal is due at 100 ms and the tap comes at 50 ms. Cleaning up after the refused
  // background connect must not remove the connection that the tap needs by then.
  void connections.getOrCreateDeviceConnection(rows[0]!, { userInitiated: false, intent: 'want' });
  await wait(50);
  const ext = tap();
  await wait(500);
  expect([(await ext).connected, machines[A]!.connector!.isConnected]).toEqual([true, true]);
});

test('a reconnect never asks the user for the machine’s button, but the next tap does', async () => {
  const machines = twoMachines();
  const { manager, tap, wait } = await createWorld(machines);
  await tap();
  machines[A]!.needsButton = true;
  machines[A]!.unplug();
  machines[A]!.isPluggedIn = true;
  await wait(60_000);
  // The second connect is the one silent attempt, which was refused and not repeated for a minute.
  // The tap below succeeds on the same machine, since needsButton still holds and just the way of
  // asking differs.
  expect([manager.connected.value, machines[A]!.connects]).toEqual([false, 2]);
  expect((await tap()).connected).toBe(true);
});

test('fifty plug cycles leave as many timers and listeners as one', async () => {
  const machines = twoMachines();
  const { cloud, manager, rows, tap, wait } = await createWorld(machines);
  await tap();
  const listeners: number[] = [];
  for (let cycle = 0; cycle < 50; cycle++) {
    machines[A]!.unplug();
    machines[A]!.isPluggedIn = true;
    await wait(5000);
    listeners.push(vi.getTimerCount());
  }
  // Each cycle is measured at the same point, 5 s after the return of the machine, so a steady
  // state gives one number fifty times and the set has one entry. A timer left behind in a cycle
  // would make the numbers grow.
  expect(new Set(listeners).size).toBe(1);
  expect([manager.connected.value, rows.length, cloud.links.length]).toEqual([true, 2, 1]);
});

test('when the user signs out, his minimised jobs are no longer shown, though no machine was connected', async () => {
  const { manager } = await createWorld(twoMachines());
  // The fake IndexedDB finishes its requests by timers of its own, which would never fire under
  // fake ones, and the awaits below would hang. Its fresh factory gives an empty database, and the
  // stub is removed when the test ends.
  vi.useRealTimers();
  vi.stubGlobal('indexedDB', new IDBFactory());
  onTestFinished(() => void vi.unstubAllGlobals());
  const store = new ProcessingTaskStore();
  const job = { taskId: 'T1', isMinimized: true, minimizedAt: 1 } as ProcessingTaskRecord;
  await store.put(job);
  manager.leaveAccount();
  // The sign-out isn't awaited, as it is an ordinary call. The read goes through changeTasks and
  // must already see the job with both marks taken back, while its other fields stay as they were.
  expect(await changeTasks(() => store.getAll())).toMatchObject([
    { ...job, isMinimized: false, minimizedAt: null },
  ]);
});

test('after a sign-out, an extension without a machine still shows its data to the next user', async () => {
  const { manager } = await createWorld(twoMachines());
  // The second round is the one that counts: it runs after a sign-out, so data of an extension
  // that was never connected must be taken up again and not only for the first user.
  for (const name of ['first', 'next']) {
    const ext = await manager.loadExt('LR330');
    ext.deviceInfo = { name };
    expect(manager.deviceData.value[ext.instanceId]).toMatchObject({ name });
    manager.leaveAccount();
  }
});

test.each(['readDevice', 'readMore'] as const)(
  'a machine whose extension starts during a sign-out (%s) is not connected for the next user',
  async (step) => {
    const { world, rows, manager, tap, wait } = await createWorld(twoMachines());
    world[step] = () => new Promise((resolve) => setTimeout(resolve, 1000));
    // Whether this tap fails or ends without a connection is left open. What counts is that the
    // start, which ends 500 ms after the sign-out, doesn't enter its machine for the next user.
    const late = tap(rows[0]).catch(() => undefined);
    await wait(500);
    manager.leaveAccount();
    await wait(60_000);
    await late;
    expect([manager.currentInstanceId.value, manager.connectedExts.size]).toEqual(['', 0]);
  },
);

test('a sign-out disconnects all machines, also those that are being connected, for good', async () => {
  const machines = twoMachines();
  const { rows, manager, connections, setCloud, tap, wait } = await createWorld(machines);
  const job = { abandon: vi.fn(), forget: vi.fn() };
  setCloud(true);
  const minimizedProcessManager = { restoreAll: vi.fn() };
  const ext = Object.assign(await tap(rows[0]), { job, minimizedProcessManager });
  // The second machine is still being connected at the sign-out, half a second before it would be
  // ready. Its tap must fail, and its late answer must not open a connection.
  machines[B]!.delay = 1000;
  const late = expect(tap(rows[1])).rejects.toThrow();
  await wait(500);
  manager.leaveAccount();
  setCloud(false);
  await wait(60_000);
  await late;
  expect(job.forget).toHaveBeenCalledOnce();
  expect(ext.deviceErrorManager.forget).toHaveBeenCalledOnce();
  expect(minimizedProcessManager.restoreAll).toHaveBeenCalledOnce();
  expect([manager.deviceData.value, manager.connectStatus]).toEqual([{}, {}]);
  expect(manager.latestConnectStatus).toBeUndefined();
  expect([manager.currentInstanceId.value, manager.connectedExts.size]).toEqual(['', 0]);
  for (const [address, machine] of Object.entries(machines)) {
    // The address is passed as the message, so that a failure in this loop tells which of the two
    // machines is meant.
    expect(machine.connector!.isConnected, address).toBe(false);
    expect(connections.getConnectedConnection(address), address).toBeUndefined();
  }
  // The disconnect was final for the former user, but mustn't block the machine itself: a new tap
  // connects it and makes it the current one.
  await tap(rows[0]);
  expect(manager.currentInstanceId.value).toBe('LR330:SNA');
});

test('the next user gets a connection of his own while the machine still waits for the last user’s button', async () => {
  const machines = twoMachines();
  const { rows, manager, tap, wait } = await createWorld(machines);
  Object.assign(machines[A]!, { needsButton: true, delay: 30_000 });
  const late = expect(tap(rows[0])).rejects.toThrow();
  await wait(500);
  manager.leaveAccount();
  await wait(10_000);
  // The former user's attempt would wait until 30 s, and this tap comes at 10.5 s. It must not
  // share that attempt, as the tap of a user who has signed out has to fail. The 90 s leave room
  // for a whole wait of its own.
  const next = tap(rows[0]);
  await wait(90_000);
  await late;
  expect((await next).connected).toBe(true);
});
