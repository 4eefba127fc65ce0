/*
 * Drives the account's cloud client through lost connections, changes of user and contradictory
 * news about machines, against a fake broker and cloud. A test sets what the cloud will answer,
 * lets the newest link accept, speaks as a machine through that link and moves a fake clock. Then
 * it reads what the client says of each machine. The clock stands still unless a test moves it, so
 * retries, probes and the ten-second searches run at exact moments. Many tests end by counting the
 * timers, as one left over would mean a search or retry that never ends.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { setNotificationRoutes } from '@/main/device-src-bridge/core/notifications';
import { LifecycleListeners } from '@/main/shell/app/lifecycle-listeners';
import type { ProtocolConnector } from '../channel/protocol-connector';
import { APP_CLOSE_CODE } from '../wire/disconnect';
import { createFakeAccount } from './fake-broker';

beforeEach(() => void vi.useFakeTimers());
afterEach(async () => {
  // The notices of one test must not reach the next.
  await vi.dynamicImportSettled();
  // The key must equal the one under which startConnect adds its listener. Otherwise onActivity in
  // a later test would also wake the client of an earlier one.
  LifecycleListeners.remove('@orvel/device/mqttClient');
  vi.useRealTimers();
});

/**
 * Gives a client whose table holds machine '7' as online. The list is set before the link accepts,
 * because accepting makes the client subscribe and then read that list. What is passed as devices
 * replaces parts of the fake device layer.
 */
async function startConnected(devices = {}) {
  const fake = createFakeAccount(devices);
  fake.cloud.bound = [{ id: '7', deviceCode: 'LR330', isOnline: true }];
  await fake.account.startConnect();
  await fake.cloud.links[0]!.accept();
  // Stays the first link even after a reconnect, so tests that lose it go on with cloud.links[1]
  // or the last one.
  return { ...fake, link: fake.cloud.links[0]! };
}

/**
 * Called without a value, it gives a notice that says nothing about the state, which the client
 * must skip.
 */
const online = (isOnline?: unknown) => ({
  type: 'request',
  url: '/v1/cloud/device/online',
  data: { isOnline },
});

/**
 * Has no url, so it is taken as a message of the machine itself and not as a notice of the cloud.
 * Its type 'request' matters too: a 'response' would not start a search for a machine that counts
 * as offline.
 */
const report = { type: 'request', method: 'REPORT', data: {} };

describe('the connection', () => {
  test('is tried again after 2, 4, 5 and 5 seconds, and at once when the app comes back', async () => {
    const { account, cloud } = createFakeAccount();
    cloud.fetchConfig.mockRejectedValue(new Error('no network'));
    await account.startConnect();
    const attempts = () => cloud.fetchConfig.mock.calls.length;
    for (const delay of [2000, 4000, 5000, 5000]) {
      const before = attempts();
      // Stopping one millisecond short and then taking the last one pins the delay from both
      // sides.
      await vi.advanceTimersByTimeAsync(delay - 1);
      expect(attempts()).toBe(before);
      await vi.advanceTimersByTimeAsync(1);
      expect(attempts()).toBe(before + 1);
    }
    LifecycleListeners.onActivity();
    LifecycleListeners.onActivity();
    await vi.advanceTimersByTimeAsync(0);
    // One attempt at the start, four after the delays and one for the app's return make 6. The
    // second onActivity joins the attempt that the first has begun.
    expect(attempts()).toBe(6);
    // Just the next retry is waiting. A second timer would mean that two chains of attempts run
    // side by side.
    expect(vi.getTimerCount()).toBe(1);
  });

  test('takes no longer when all answers are slow than when one is', async () => {
    const { account, cloud } = createFakeAccount();
    const { userId } = cloud;
    // Fetched before the mock is slowed down, so that the slow answer has the usual content.
    const config = await cloud.fetchConfig();
    cloud.fetchConfig.mockImplementationOnce(() => sleep(1000).then(() => config));
    cloud.getUserId.mockImplementationOnce(() => sleep(1000).then(() => userId));
    // Not awaited, as the answers come only when the clock moves, which happens below. Asked one
    // after the other, the two would need 2000 ms and there would be no link yet after 1000.
    void account.startConnect();
    await vi.advanceTimersByTimeAsync(1000);
    expect(cloud.links).toHaveLength(1);
  });

  test('waits until the cloud says where the machines speak', async () => {
    const { account, cloud } = createFakeAccount();
    // Holds for one call only, so the retry 2 seconds later gets a complete config and can open
    // the link.
    cloud.fetchConfig.mockResolvedValueOnce({ url: 'ws://broker', user: 'u', topicPrefix: null } as never);
    await account.startConnect();
    expect(cloud.links).toHaveLength(0);
    await vi.advanceTimersByTimeAsync(2000);
    expect(cloud.links).toHaveLength(1);
  });

  test('hears the user’s machines and knows who is online; its loss takes them all offline', async () => {
    const { account, cloud, link } = await startConnected();
    // The '+' stands for one topic level, the machine's id, which the client later reads from
    // behind the last slash.
    expect(link.filters).toEqual(['t/user/down/anna/+']);
    expect(account.getDeviceOnline('7')).toBe(true);

    link.drop();
    expect([account.mqttConnected, account.getDeviceOnline('7')]).toEqual([false, false]);
    // A list that comes over HTTP must not make the lost connection look alive.
    await account.queryDeviceOnline();
    // The list has set the table back to true, but getDeviceOnline also demands a connected
    // broker.
    expect(account.getDeviceOnline('7')).toBe(false);

    await vi.advanceTimersByTimeAsync(2000);
    await cloud.links[1]!.accept();
    expect(account.getDeviceOnline('7')).toBe(true);
  });

  test('asks for the machines again when the cloud did not list them', async () => {
    const { account, cloud } = createFakeAccount();
    // Without a list onConnected throws, so the set-up counts as failed although the broker has
    // accepted. It is repeated after 2 seconds, and the link needs no second accept.
    cloud.bound = undefined;
    await account.startConnect();
    await cloud.links[0]!.accept();
    cloud.bound = [{ id: '7', isOnline: true }];
    await vi.advanceTimersByTimeAsync(2000);
    expect(account.getDeviceOnline('7')).toBe(true);
    expect(vi.getTimerCount()).toBe(0);
  });

  test('is probed at once when the phone loses its network', async () => {
    const page = new EventTarget();
    // Must be in place before startConnect, which registers for 'offline' on the global object.
    // The method is bound because the client calls it on globalThis, which is not the EventTarget.
    vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
    onTestFinished(() => void vi.unstubAllGlobals());
    const { account, link } = await startConnected();
    // The link no longer answers a probe but doesn't report a loss either, so only the probe can
    // find out.
    link.isAlive = false;
    page.dispatchEvent(new Event('offline'));
    await vi.advanceTimersByTimeAsync(2000);
    expect(account.getDeviceOnline('7')).toBe(false);
  });

  test('is probed when the app comes back, and rebuilt when nobody answers', async () => {
    const { account, cloud, link } = await startConnected();
    LifecycleListeners.onActivity();
    await vi.advanceTimersByTimeAsync(2000);
    expect(cloud.links).toHaveLength(1);

    link.isAlive = false;
    LifecycleListeners.onActivity();
    // A probe has 2 seconds: at 1999 ms the line still counts as connected, at 2000 it is given
    // up.
    await vi.advanceTimersByTimeAsync(1999);
    expect(account.mqttConnected).toBe(true);
    await vi.advanceTimersByTimeAsync(1);
    expect([link.isEnded, account.getDeviceOnline('7')]).toEqual([true, false]);
    // The new link is there at the same moment, without the usual 2 seconds before a retry.
    expect(cloud.links).toHaveLength(2);
    expect(vi.getTimerCount()).toBe(0);
  });

  test('follows the account, and gets no more reports of the last user’s machines', async () => {
    const { account, cloud, link } = await startConnected();
    cloud.userId = 'ben';
    void account.changeUser();
    // Checked without any waiting: the old link must be ended and the table emptied before
    // changeUser first yields, or a report could still slip in.
    expect([link.isEnded, account.getDeviceOnline('7')]).toEqual([true, false]);
    // The user changes once more during the attempt.
    cloud.userId = 'cleo';
    void account.changeUser();
    await vi.advanceTimersByTimeAsync(0);
    // Two links in all, so the user in between never got one. The attempt under way was turned to
    // the newest user.
    expect(cloud.links).toHaveLength(2);
    await cloud.links[1]!.accept();
    expect(cloud.links[1]).toMatchObject({ config: { user: 'cleo' }, filters: ['t/user/down/cleo/+'] });
  });

  test('after a sign-out still carries the last orders to one machine, and shows the others as offline', async () => {
    const connectors = ['7', '8'].map((onlineDeviceId) => ({
      onlineDeviceId,
      notifyConnectionChanged: vi.fn(),
    }));
    const getMqttConnection = (id: string) =>
      connectors.find(({ onlineDeviceId }) => onlineDeviceId === id) as unknown as ProtocolConnector;
    // Only '8' should hear of a change. The connector of '7' must not be told anything, since
    // being told of a loss could cut off the last orders.
    const { account } = await startConnected({ getMqttConnection });
    account.updateBindDeviceList([
      { id: '7', isOnline: true },
      { id: '8', isOnline: true },
    ] as never[]);
    account.keepOnly(['7']);
    expect([account.getDeviceOnline('7'), account.getDeviceOnline('8')]).toEqual([true, false]);
    expect(
      connectors.map(({ notifyConnectionChanged }) => notifyConnectionChanged.mock.lastCall?.[0]),
    ).toEqual([undefined, false]);
  });

  test('a late list of the last user does not hide the machines of the next', async () => {
    const bound = [{ id: '7', isOnline: true }] as never[];
    const getUserBindDevices = vi.fn(async () => bound);
    const { account, cloud } = await startConnected({ getUserBindDevices });
    // Used up by the next query, so the query made after the change of user gets the full list
    // again. The late empty one would remove '7' from the table if the client did not compare
    // userChanges before and after waiting.
    getUserBindDevices.mockImplementationOnce(() => sleep(1000).then(() => []));
    const late = account.queryDeviceOnline();
    void account.changeUser();
    await vi.advanceTimersByTimeAsync(0);
    await cloud.links[1]!.accept();
    await vi.advanceTimersByTimeAsync(1000);
    await late;
    expect([account.isDeviceBound('7'), account.getDeviceOnline('7')]).toEqual([true, true]);
  });
});

describe('who is online', () => {
  test.each([
    ['LR320', '40.52.017.00.ht0', false],
    ['LR320', '40.52.018.00.ht0', true],
    ['LR330', '40.53.007.99', false],
    ['PV220', '', true],
  ])('%s with firmware "%s" follows the cloud: %s', async (deviceCode, firmwareVersion, follows) => {
    // The list and the last notice both call the machine online, so a false can only come from its
    // firmware.
    const { account, link } = await startConnected();
    account.updateBindDeviceList([{ id: '1', deviceCode, firmwareVersion, isOnline: true } as never]);
    expect(account.getDeviceOnline('1')).toBe(follows);
    link.say('1', online(0));
    link.say('1', online(1));
    expect(account.getDeviceOnline('1')).toBe(follows);
    // A machine with too old firmware is missing from the table, yet it must not pass for one that
    // has left the account. That is why isDeviceBound looks at the firmware block first.
    expect(account.isDeviceBound('1')).toBe(true);
  });

  test('a notice concerns one machine, and changes nothing without a value', async () => {
    const { account, link } = await startConnected();
    // Attached after the first list, whose own events would otherwise be counted. Of the five
    // messages below, the first two give no event.
    const changes = vi.fn();
    account.on('deviceOnlineChanged', changes);
    link.say('7', online());
    link.say('7', 'no json');
    link.say('7', online(0));
    link.say('7', online(true));
    link.say('7', online('0'));
    expect(changes.mock.calls).toEqual([
      ['7', false],
      ['7', true],
      ['7', false],
    ]);
  });

  test.each([true, false])(
    'a notice counts more than a list that was asked for before it: online %s',
    async (isOnline) => {
      const { account, cloud, link } = await startConnected();
      cloud.bound = [{ id: '7', deviceCode: 'LR330', isOnline: !isOnline }];
      // The query is already waiting for its list when the notice comes in. The clock doesn't
      // move, so the notice is 0 ms old, well below the 10 seconds during which it outweighs a
      // list.
      const asked = account.queryDeviceOnline();
      link.say('7', online(isOnline));
      await asked;
      expect(account.getDeviceOnline('7')).toBe(isOnline);
    },
  );

  test('machines that were reported as lost are looked for again, all in one list', async () => {
    const bound = [
      { id: '7', isOnline: true },
      { id: '8', isOnline: false },
    ] as never[];
    const getUserBindDevices = vi.fn(async () => bound);
    const { account, cloud, link } = await startConnected({ getUserBindDevices });
    // No machine answers a direct question, so only the list can bring one back.
    cloud.requestDevice.mockResolvedValue({ code: 30_001, message: 'device offline' });
    const areOnline = () => ['7', '8'].map((id) => account.getDeviceOnline(id));
    // As if their old connections were found dead after they came back.
    for (const told of [true, false]) for (const id of ['7', '8']) link.say(id, online(told));
    expect(areOnline()).toEqual([false, false]);
    // The delay of 100 ms keeps the first search waiting while the second begins, so both must
    // share one question. With the 10 seconds before a search this makes 10,100 ms.
    getUserBindDevices.mockClear().mockImplementation(() => sleep(100).then(() => bound));
    await vi.advanceTimersByTimeAsync(10_100);
    expect(areOnline()).toEqual([true, false]);
    expect(getUserBindDevices).toHaveBeenCalledOnce();
  });

  test('a machine that the cloud wrongly reports as lost is online for as long as it answers', async () => {
    const { account, cloud, link } = await startConnected();
    // Reading the list rebuilds the table from what the cloud says, here always offline. The
    // machine stays online only if the client's own finding is less than 10 seconds old, so this
    // also shows that the questions go on.
    const isOnlineAfter = async (ms: number) => {
      await vi.advanceTimersByTimeAsync(ms);
      await account.queryDeviceOnline();
      return account.getDeviceOnline('7');
    };
    cloud.bound = [{ id: '7', deviceCode: 'CM420', isOnline: false }];
    cloud.requestDevice.mockImplementation(async ({ path }) => ({
      code: 0,
      data: { code: path === '/v1/platform/device/machine-info' ? 0 : 404 },
    }));
    link.say('7', online(0));
    // At 9 seconds the search hasn't begun. At 10 the machine is asked and answers, and 60 seconds
    // later its answers must still be renewing the finding.
    expect([await isOnlineAfter(9000), await isOnlineAfter(1000), await isOnlineAfter(60_000)]).toEqual([
      false,
      true,
      true,
    ]);
    // If the list doesn't come, nothing changes.
    const { bound } = cloud;
    cloud.bound = undefined;
    // An absent list is not an empty one: the machine does not count as gone from the account and
    // is still asked.
    expect(await isOnlineAfter(10_000)).toBe(true);
    cloud.bound = bound;
    // The phone changes its network.
    link.drop();
    // While the broker is away the search is only put off, not dropped, so it goes on after the
    // next connection.
    await vi.advanceTimersByTimeAsync(20_000);
    await cloud.links.at(-1)!.accept();
    expect(await isOnlineAfter(10_000)).toBe(true);
    // Now the machine is really lost.
    cloud.requestDevice.mockResolvedValue({ code: 0, data: { code: 30_001, message: 'device offline' } });
    // The first silence turns the machine offline and starts one more search 10 seconds later.
    // When that fails too, the questions end and no timer remains.
    expect(await isOnlineAfter(20_000)).toBe(false);
    expect(vi.getTimerCount()).toBe(0);
    // The machine is back, but only its own report shows it.
    cloud.requestDevice.mockResolvedValue({ code: 0, data: { code: 0 } });
    cloud.links.at(-1)!.say('7', report);
    expect(await isOnlineAfter(10_000)).toBe(true);
  });

  test.each([
    ['EW550', 'POST /v1/device/machineInfo'],
    ['CM420', 'GET /v1/platform/device/machine-info'],
  ])(
    'a %s that answers only by a message is online for as long as it answers',
    async (deviceCode, question) => {
      const { account, cloud, link } = await startConnected();
      let isThere = true;
      cloud.bound = [{ id: '7', deviceCode, isOnline: false }];
      // The cloud's own reply says only that it took the request. The machine's answer comes a
      // second later as a message and is matched by transactionId.
      cloud.requestDevice.mockImplementation(async ({ method, path, transactionId }) => {
        const code = `${method} ${path}` === question ? 0 : 404;
        if (isThere && !code)
          setTimeout(() => link.say('7', { type: 'response', transactionId, code }), 1000);
        return { code: 0 };
      });
      // Teaches the client the new model, as startConnected had listed '7' as an LR330.
      await account.queryDeviceOnline();
      link.say('7', online(0));
      // Ten seconds until the search and one for the answer, with one to spare.
      await vi.advanceTimersByTimeAsync(12_000);
      expect(account.getDeviceOnline('7')).toBe(true);
      await vi.advanceTimersByTimeAsync(60_000);
      expect(account.getDeviceOnline('7')).toBe(true);
      isThere = false;
      // Somebody sets the phone's clock.
      vi.setSystemTime(Date.now() - 3_600_000);
      // The clock now shows an hour earlier, which must not stretch the wait for an answer.
      await vi.advanceTimersByTimeAsync(30_000);
      expect([account.getDeviceOnline('7'), vi.getTimerCount()]).toEqual([false, 0]);
    },
  );

  test('a machine that sends reports is looked for again when a list has lacked it', async () => {
    const { account, cloud, link } = await startConnected();
    account.updateBindDeviceList([]);
    link.say('7', report);
    // Machines that are not in the list have left the account.
    link.say('8', report);
    await vi.advanceTimersByTimeAsync(10_000);
    expect(['7', '8'].map((id) => account.getDeviceOnline(id))).toEqual([true, false]);
    // The list shows '7' as online and lacks '8', and either is enough to decide without a
    // question to the machine.
    expect(cloud.requestDevice).not.toHaveBeenCalled();

    // After signing out, the user's machines are not looked for.
    link.say('8', report);
    cloud.userId = undefined;
    // The search for '8' is still waiting. When its time comes it sees that the user has changed
    // and ends without asking anything.
    await account.changeUser();
    await vi.advanceTimersByTimeAsync(10_000);
    expect(vi.getTimerCount()).toBe(0);
  });

  test('late replies of a lost machine do not lead to endless questions', async () => {
    const { cloud, link } = await startConnected();
    cloud.bound = [{ id: '7', isOnline: false }];
    cloud.requestDevice.mockImplementation(async ({ transactionId }) => {
      setTimeout(() => link.say('7', { type: 'response', transactionId, code: 0 }), 5000);
      throw new Error('timeout');
    });
    link.say('7', online(0));
    await vi.advanceTimersByTimeAsync(60_000);
    // Both questions belong to the one search 10 seconds after the notice. The replies arrive 5
    // seconds after the failure, and as responses they must not start another.
    expect(cloud.requestDevice).toHaveBeenCalledTimes(2);
  });

  test('a machine that has left the account is not found again, though a late list still contains it', async () => {
    const { account, cloud, link } = await startConnected();
    cloud.bound = [{ id: '7', isOnline: false }];
    link.say('7', online(0));
    await vi.advanceTimersByTimeAsync(10_000);
    expect(account.getDeviceOnline('7')).toBe(true);
    // Forgetting the machine also deletes its last notice, so the repeated check that is already
    // planned finds itself out of date and stops.
    link.say('7', { type: 'request', url: '/v1/cloud/device/bind', data: { isBind: 0 } });
    await vi.advanceTimersByTimeAsync(10_000);
    expect(account.isDeviceBound('7')).toBe(false);
  });

  test('a machine with old firmware stays offline, though it sends reports before the list arrives', async () => {
    const old = { id: '7', deviceCode: 'LR320', firmwareVersion: '40.52.017.00.ht0', isOnline: true };
    const { account, link } = await startConnected({
      getUserBindDevices: () => sleep(100).then(() => [old]),
    });
    // The table is still empty and the firmware unknown, so this report does start a search. It is
    // stopped 10 seconds later, because the list has meanwhile marked the machine as blocked.
    link.say('7', report);
    await vi.advanceTimersByTimeAsync(11_000);
    expect(account.getDeviceOnline('7')).toBe(false);
  });

  test('a machine that has refused the app stays offline until the app gets in over the LAN', async () => {
    const { account, link } = await startConnected();
    account.markCloudBlockedByParity('7');
    // The notice and the list both set the table to true. The refusal is kept apart from the
    // table, so neither can lift it.
    link.say('7', online(true));
    await account.queryDeviceOnline();
    expect(account.getDeviceOnline('7')).toBe(false);
    account.clearCloudBlockedByParity('7');
    // Moves no time, but lets the list arrive that the client asks for once the block is lifted.
    await vi.advanceTimersByTimeAsync(0);
    expect(account.getDeviceOnline('7')).toBe(true);
  });

  test('in the design app no machine is online, and the account’s events still arrive', async () => {
    const forgetDevice = vi.fn();
    const { account, cloud } = createFakeAccount({ forgetDevice });
    // Must be set before startConnect, which asks for the host only there.
    cloud.hostType = 'vyx';
    cloud.bound = [{ id: '7', isOnline: true }];
    await account.startConnect();
    await cloud.links[0]!.accept();
    cloud.links[0]!.say('7', online(true));
    // With the cloud channel blocked the table stays empty, so the client can't tell who is in the
    // account and answers "bound".
    expect([account.getDeviceOnline('7'), account.isDeviceBound('7')]).toEqual([false, true]);
    for (const isBind of ['0', false])
      cloud.links[0]!.say('7', { type: 'request', url: '/v1/cloud/device/bind', data: { isBind } });
    expect(forgetDevice.mock.calls).toEqual([['7'], ['7']]);
  });
});

test('an unbound machine is disconnected and forgotten, and the native side is told of both changes', async () => {
  const steps: unknown[] = [];
  const connector = {
    onlineDeviceId: '7',
    notifyConnectionChanged: (isOnline: boolean, { code }: { code: number }) => steps.push([isOnline, code]),
    handleMessage() {},
  } as unknown as ProtocolConnector;
  const { account, link } = await startConnected({
    getMqttConnection: () => connector,
    forgetDevice: (id: string) => steps.push(`forget ${id}`),
    leaveDevice: (id: string) => steps.push(`leave ${id}`),
  });
  setNotificationRoutes({ client: () => ({ bridgeNotify: ({ name }) => steps.push(name) }) });
  const bind = (data: object) => link.say('7', { type: 'request', url: '/v1/cloud/device/bind', data });
  // None of these values says whether the machine is bound, so they must leave no step. The
  // different id would show in the steps if one were acted on.
  for (const isBind of [null, '', undefined]) bind({ isBind, deviceId: 6 });
  // The number 7 must end up as the string '7', or the table would keep its entry.
  bind({ isBind: 0, deviceId: 7 });
  expect(account.isDeviceBound('7')).toBe(false);
  bind({ isBind: 1, deviceId: '8', deviceCode: 'LR330', sn: 'S', deviceName: 'N' });
  // The module that publishes the notices is loaded only when needed, so their names are added to
  // the steps after the import.
  await vi.dynamicImportSettled();
  setNotificationRoutes({});
  // The connector is told first, while it still exists, and only then is the machine forgotten and
  // left. These steps happen at once, so they come before the notices, which wait for the import.
  expect(steps).toEqual([
    [false, APP_CLOSE_CODE],
    'forget 7',
    'leave 7',
    'deviceUnbound',
    'deviceBound',
    'deviceUnbindSuppressionLifted',
  ]);
});

test('old messages that the broker has kept change nothing for a machine that is in the account now', async () => {
  const forgetDevice = vi.fn();
  const handleMessage = vi.fn();
  const connector = { onlineDeviceId: '7', notifyConnectionChanged() {}, handleMessage };
  const { account, link } = await startConnected({
    forgetDevice,
    getMqttConnection: () => connector as unknown as ProtocolConnector,
  });
  const unbound = { type: 'request', url: '/v1/cloud/device/bind', data: { isBind: 0 } };
  const flame = { type: 'request', method: 'REPORT', data: { type: 'FLAME', level: 'fatal' } };
  // Each of these would have an effect if it were live: the first forgets the machine, the second
  // turns it offline and the third reaches the connector. The retain flag alone makes the
  // difference.
  for (const message of [unbound, online(0), flame]) link.say('7', message, { retain: true });
  expect(account.getDeviceOnline('7')).toBe(true);
  for (const react of [forgetDevice, handleMessage]) expect(react).not.toHaveBeenCalled();
});
