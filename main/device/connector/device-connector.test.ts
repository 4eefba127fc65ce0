/*
 * Drives one connector against a fake machine whose LAN, cloud and answers the tests switch on and
 * off, and checks which channel carries a request, when a retry follows and what is reported. The
 * clock is fake as well: a wait ends only when a test moves the time, so a slow connect is started
 * without awaiting it. Events are collected in a log that starts afresh after each reading, which
 * is why some tests read it just to drop what came before. In a status line the LAN comes first,
 * then the cloud.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { DisconnectReason } from '../wire/disconnect';
import { createFakeDevice } from './fake-channels';

// Has to run before the fake machine is made, so that the timers of the connector are counted and
// moved by the tests.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The recovery tests rely on a retry falling within this span.
 */
const RECOVERY_INTERVAL = 5000;

test('connects over the cloud first, then over the LAN, which carries the requests from then on', async () => {
  const { connector, takeLog } = await createFakeDevice();
  await connector.connect();
  // "status false true" is the moment when the cloud alone is up. The LAN follows and makes it
  // "status true true".
  expect(takeLog()).toEqual(['cloud', 'status false true', 'lan 10.0.0.7', 'status true true']);
  expect([connector.isFullyConnected, connector.reactiveConnected, connector.isMqttConnected]).toEqual([
    true,
    true,
    false,
  ]);
  await expect(connector.request({ url: '/x', requiresLocal: true })).resolves.toBe('lan 10.0.0.7');
  // With the LAN up, no retry may be left waiting.
  expect(vi.getTimerCount()).toBe(0);
});

test('a machine that does not report its model gets that of its row, by which its reports are read', async () => {
  const { device, connector } = await createFakeDevice({ deviceCode: 'CM420' });
  // The machine answers with an empty model, so "CM420" in the id below can only come from the
  // row.
  device.extId = '';
  const heard = vi.fn();
  connector.messageHandler = heard;
  await connector.connect();
  expect(connector.instanceId).toBe('CM420:SN7');
  // Goes straight into the LAN channel. The handler hears it only if the model was filled in
  // before the first report.
  device.lan.get('10.0.0.7')!.handleMessage({ type: 'request', method: 'REPORT', data: { '/v1/x': {} } });
  expect(heard).toHaveBeenCalledOnce();
});

test('stays on the cloud while the LAN is away, and goes back as soon as the machine answers there', async () => {
  const { device, connector, takeLog } = await createFakeDevice();
  device.unplug();
  await connector.connect();
  // The cloud alone is enough to count as fully connected. That the LAN is missing shows only in
  // the row's flag.
  expect([connector.isFullyConnected, device.deviceItem.isLocalOnline]).toEqual([true, false]);
  await expect(connector.request({ url: '/x' })).resolves.toBe('reply');
  // An upload or a download needs the LAN even without the explicit flag.
  for (const localOnly of [{ requiresLocal: true }, { upload: true }, { download: true }]) {
    await expect(connector.request({ url: '/x', ...localOnly })).rejects.toMatchObject({
      code: 'COMMON_CLOUD_ONLY',
      message: 'cloud only connection not supported',
    });
  }
  // Of the four calls for /x only the first may have reached the cloud. The three refused ones
  // must fail before anything is sent.
  const paths = device.cloud.requestDevice.mock.calls.map(([{ path }]) => path);
  expect(paths.filter((path) => path === '/v1/x')).toHaveLength(1);

  // One interval passes in vain first, which shows that a failed retry is followed by another.
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  takeLog();
  device.lanAddresses.add('10.0.0.7');
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  expect(takeLog()).toEqual(['lan 10.0.0.7', 'status true true']);
  expect(vi.getTimerCount()).toBe(0);
});

test('a LAN that comes back between a disconnect and the next tap is reported', async () => {
  const { device, connector, takeLog } = await createFakeDevice();
  device.unplug();
  await connector.connect();
  device.lanAddresses.add('10.0.0.7');
  // Admission takes a second, so a retry that starts at the end of the interval is still under way
  // when the user disconnects.
  device.admit = () => sleep(1000);
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  connector.disconnect(DisconnectReason.UserInitiated);
  // The tap's own ping fails, yet the LAN has to be up in the end and the last status has to say
  // so.
  device.isPingLost = true;
  await connector.connect();
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  expect([connector.isLocalConnected, takeLog().at(-1)]).toEqual([true, 'status true true']);
});

test.each([
  { how: 'tap', who: 'an address that answers pings alone', isAnswering: false, waits: 5000 },
  { how: 'tap', who: 'a machine that asks for its button', isAnswering: true, waits: 15_000 },
  { how: 'reconnect', who: 'an address that answers pings alone', isAnswering: false, waits: 5000 },
])('a $how waits $waits ms for $who', async ({ how, isAnswering, waits }) => {
  const { device, connector, takeLog } = await createFakeDevice();
  // A connect in the background does nothing while no connection is wanted, so the "reconnect" row
  // needs the intent set beforehand.
  connector.dispatch({ type: 'USER_CONNECT' });
  device.isAnswering = isAnswering;
  // Longer than the 5000 ms that an address without an answer is given, and exactly as long as the
  // wait for a machine that does answer.
  device.admit = () => sleep(15_000);
  let isOver = false;
  void connector.connect({ userInitiated: how === 'tap' }).then(() => {
    isOver = true;
  });
  // Checks the limit to the millisecond: at 4999 the connect is still waiting, at 5000 it is over.
  await vi.advanceTimersByTimeAsync(waits - 1);
  expect(isOver).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect([isOver, connector.isCloudConnected]).toEqual([true, true]);
  // The connect has stopped waiting, but the admission goes on. In the 5000 ms rows the clock now
  // stands at 20,000, past the 15,000 that it takes, and the LAN must have come up late.
  await vi.advanceTimersByTimeAsync(15_000);
  expect([connector.isLocalConnected, takeLog().at(-1)]).toEqual([true, 'status true true']);
});

test('reports the loss of the machine once, when the last channel is gone', async () => {
  const { device, connector, takeLog } = await createFakeDevice();
  await connector.connect();
  takeLog();
  device.unplug();
  // Losing the LAN starts a reconnect but is not reported as a loss of the machine, since the
  // cloud still reaches it.
  expect(takeLog()).toEqual(['reconnect', 'status false true']);
  device.setCloud(false);
  expect(takeLog().filter((line) => line.startsWith('gone'))).toEqual(['gone: cloud offline']);
  expect(connector.reactiveConnected).toBe(false);

  // The machine comes back by itself, so the next loss is news again.
  device.setCloud(true);
  // No connect is called in between: the wish for a connection is still there, so the cloud's news
  // is enough.
  expect(connector.reactiveConnected).toBe(true);
  device.setCloud(false);
  expect(takeLog().filter((line) => line.startsWith('gone'))).toHaveLength(1);
});

test('an operation uses the channel that is up when it is called', async () => {
  const { device, connector } = await createFakeDevice();
  await connector.connect();
  // Made once, while the LAN is up, and then called over both channels. The address passed here
  // must not tie it to the LAN.
  const { takePhoto } = connector.apiParserNext(
    [{ name: 'takePhoto', url: '/camera', port: 8329 }],
    '10.0.0.7',
  );
  await expect(takePhoto!()).resolves.toBe('lan 10.0.0.7');
  device.unplug();
  await expect(takePhoto!()).resolves.toBe('reply');
  device.setCloud(false);
  // The code is not COMMON_CLOUD_ONLY this time, because the cloud is down as well.
  await expect(connector.request({ url: '/x', requiresLocal: true })).rejects.toMatchObject({
    code: 'COMMON_DISCONNECTED',
  });
});

test('a reply reaches its caller, though the machine was lost and is back since the request', async () => {
  const { device, connector } = await createFakeDevice();
  device.unplug();
  await connector.connect();
  // With mqtt set, the cloud's own success doesn't settle the request. It waits for a message of
  // the machine with the same number.
  const answer = connector.request({ url: '/stop', mqtt: true });
  // Moves no time but lets pending promises run, so the request has left before the machine is
  // lost.
  await vi.advanceTimersByTimeAsync(0);
  // Coming back gives the machine a new requester. The reply still finds its caller because the
  // waiting callers are kept outside the requesters, by device and number.
  device.setCloud(false);
  device.setCloud(true);
  const [request] = device.cloud.requestDevice.mock.calls.find(([{ path }]) => path === '/v1/stop')!;
  const { transactionId } = request;
  device.report({ type: 'response', transactionId, code: 0, data: 'stopped' });
  await expect(answer).resolves.toBe('stopped');
});

test('when only the broker is lost, the cloud still brings a stop to a machine that is online', async () => {
  const { device, connector } = await createFakeDevice();
  device.unplug();
  await connector.connect();
  // Cuts the account's link to the broker, which says nothing about whether the machine itself is
  // online.
  device.cloud.links[0]!.drop();
  const stop = () => connector.requestByCloud({ name: 'stop', url: '/stop' });
  expect([connector.isConnected, connector.isBrokerLost, await stop()]).toEqual([false, true, 'reply']);
  // The cloud's list then decides: a machine that it shows as online keeps the broker to blame,
  // while one shown as offline is really gone, and the stop below must fail.
  for (const isOnline of [true, false]) {
    device.cloud.bound = [{ ...device.deviceItem, isOnline }];
    await device.account.queryDeviceOnline();
    expect(connector.isBrokerLost).toBe(isOnline);
  }
  await expect(stop()).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
});

test('a lost cloud channel is no reason to reconnect while the LAN is up', async () => {
  const { device, connector, takeLog } = await createFakeDevice();
  await connector.connect();
  device.cloud.links[0]!.drop();
  // Matches the reducer, in which CLOUD_DOWN schedules nothing while the LAN is up.
  expect(takeLog()).not.toContain('reconnect');
  expect([connector.isLocalConnected, connector.isCloudConnected]).toEqual([true, false]);
  await vi.advanceTimersByTimeAsync(2000);
  // The second link has been opened within those two seconds without any call on the connector.
  await device.cloud.links[1]!.accept();
  expect(connector.isFullyConnected).toBe(true);
});

test('fails only when neither channel reaches the machine, and comes up by itself later', async () => {
  const { device, connector } = await createFakeDevice();
  // Nothing has been connected yet. The request has to fail, as an empty result would look like a
  // stop that was carried out.
  await expect(connector.request({ url: '/stop' })).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
  device.unplug();
  device.setCloud(false);
  await expect(connector.connect()).rejects.toThrow('当前设备云端离线，局域网 ws 无法连接');
  // The failed connect has not withdrawn the wish for a connection, so the machine comes up
  // without another tap.
  device.setCloud(true);
  expect(connector.isConnected).toBe(true);
});

test('a disconnect wins over a connect that is still under way', async () => {
  const { device, connector, takeLog } = await createFakeDevice();
  let admit = () => {};
  // Holds the admission until the test calls admit, so the disconnect can be placed in the middle
  // of it.
  device.admit = () => new Promise<void>((resolve) => (admit = resolve));
  // With the cloud off, a connection found at the end could only come from the LAN attempt.
  device.setCloud(false);

  const atTheDoor = connector.connect();
  // Lets the connect get as far as the held admission. Without this the disconnect would hit an
  // earlier stage, which the second half covers.
  await vi.advanceTimersByTimeAsync(0);
  connector.disconnect(DisconnectReason.UserInitiated);
  admit();
  await atTheDoor;
  expect([device.lan.size, connector.isConnected]).toEqual([0, false]);

  takeLog();
  const atThePing = connector.connect();
  // Follows in the same turn, so the connect has not got past its first wait.
  connector.disconnect(DisconnectReason.UserInitiated);
  await atThePing;
  // Neither a background connect nor the cloud's return may undo what the user decided. The log
  // shows just the status of the disconnect.
  await connector.connect({ userInitiated: false });
  device.setCloud(true);
  expect(takeLog()).toEqual(['status false false']);
});

test('a tap on a connected machine that misses a ping leaves it connected', async () => {
  const { device, connector, takeLog } = await createFakeDevice();
  await connector.connect();
  takeLog();
  device.isPingLost = true;
  const again = connector.connect();
  // Read before the connect is awaited: USER_CONNECT sets the LAN to "connecting", so the kept
  // channel has to be reported as up again at once.
  expect(connector.stateHost.isLocalUp).toBe(true);
  await again;
  // No "lan" line appears, so the old channel was kept and no second one was opened.
  expect(takeLog()).toEqual(['status true true', 'status true true']);
  expect([device.deviceItem.isLocalOnline, device.lan.size]).toEqual([true, 1]);
});

// The refusal has to work the same whether or not the user had been connected and left before.
test.each([{ hasLeftIt: false }, { hasLeftIt: true }])(
  'a machine that refuses the app is left alone until the user tries again and gets in: %o',
  async ({ hasLeftIt }) => {
    const { device, connector } = await createFakeDevice();
    if (hasLeftIt) {
      await connector.connect();
      connector.disconnect(DisconnectReason.UserInitiated);
    }
    device.isRefusing = true;
    await connector.connect();
    // A refusal doesn't make the connect reject. It turns the intent to "notWant", which also
    // keeps the cloud channel from counting.
    expect([connector.connectIntent, connector.isConnected]).toEqual(['notWant', false]);
    device.setCloud(true);
    expect(connector.isConnected).toBe(false);

    device.isRefusing = false;
    await connector.connect();
    await vi.advanceTimersByTimeAsync(0);
    expect(connector.isFullyConnected).toBe(true);
  },
);

// The refusal belongs to the LAN. Once the machine no longer answers there, a new tap has to get
// through by the cloud.
test('a machine that has refused the user on the LAN can be reached through the cloud from elsewhere', async () => {
  const { device, connector } = await createFakeDevice();
  device.isRefusing = true;
  await connector.connect();
  device.unplug();
  await connector.connect();
  expect([connector.isConnected, connector.isMqttConnected]).toEqual([true, true]);
});

test('a slow tap that succeeds counts more than a refusal in the background meanwhile', async () => {
  const { device, connector } = await createFakeDevice();
  // The tap's admission ends at 8000 ms, after the background attempt that starts at 6000 and is
  // refused at once.
  device.admit = () => sleep(8000);
  void connector.connect();
  await vi.advanceTimersByTimeAsync(6000);
  Object.assign(device, { admit: async () => {}, isRefusing: true });
  await connector.connect({ userInitiated: false });
  device.isRefusing = false;
  await vi.advanceTimersByTimeAsync(2000);
  // Losing the LAN and getting it back puts the intent to the test: had the refusal left it at
  // "notWant", no retry would come.
  device.unplug();
  device.lanAddresses.add('10.0.0.7');
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  expect(connector.isLocalConnected).toBe(true);
});

test('follows the machine to a new address; until then the cloud brings its reports', async () => {
  const { device, connector, takeLog } = await createFakeDevice();
  await connector.connect();
  const { sendJob } = connector.apiParserNext([{ name: 'sendJob', url: '/job', port: 8080 }], '10.0.0.7');
  const report = { url: '/device/info', data: { level: 'notice', info: { ip: { 'wlan0-ip': '10.0.0.9' } } } };
  for (const info of [undefined, { ip: { 'wlan0-ip': '0.0.0.0' } }]) {
    device.report({ ...report, data: { level: 'notice', info } });
  }
  expect(takeLog()).not.toContain('cloud report');

  // A real new address ends the old LAN channel at once. This same report must then be handled
  // from the cloud, as the LAN can no longer bring it.
  device.report(report);
  expect(device.deviceItem.ip).toBe('10.0.0.9');
  expect(connector.isLocalConnected).toBe(false);
  expect(takeLog().at(-1)).toBe('cloud report');
  // The phone posts it past the connection.
  await expect(sendJob!({ method: 'info' })).rejects.toThrow('disconnected');
  device.lanAddresses.add('10.0.0.9');
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  // The size of 1 shows that the channel at the old address is gone and not just unused.
  expect([connector.ip, connector.isLocalConnected, device.lan.size]).toEqual(['10.0.0.9', true, 1]);
  await expect(sendJob!({ method: 'info' })).resolves.toMatchObject({ baseUrl: 'http://10.0.0.9' });
  // A list may be late.
  device.deviceItem.ip = '10.0.0.7';
  // The row names the old address again while the channel already uses the one reported. That is
  // no move, however often it is told.
  for (let told = 0; told < 2; told++) device.report(report);
  expect(takeLog()).not.toContain('cloud report');

  // Or ahead of the machine.
  report.data.info.ip['wlan0-ip'] = device.deviceItem.ip = '10.0.0.11';
  device.report(report);
  expect(connector.isLocalConnected).toBe(false);
  expect(takeLog().at(-1)).toBe('cloud report');
});

test('a machine that tells its Wi-Fi address stays on its cable, and is found there once it is pulled', async () => {
  const USB = '172.25.3.1';
  // The row's address is that of the cable, so a differing Wi-Fi address in a report must not
  // count as a move.
  const { device, connector } = await createFakeDevice({ ip: USB, usbIp: USB });
  await connector.connect();
  const info = { deviceCode: 'LR330', sn: 'SN7', ip: { 'wlan0-ip': '10.0.0.9' } };
  device.report({ url: '/device/info', data: { level: 'notice', info } });
  expect([connector.ip, connector.isLocalConnected]).toEqual([USB, true]);
  // The outer code belongs to the cloud and the inner one to the machine, whose data carries the
  // address to look for.
  device.cloud.requestDevice.mockResolvedValue({ code: 0, data: { code: 0, data: info } });
  device.lanAddresses.add('10.0.0.9');
  device.unplug(USB);
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  expect([connector.ip, connector.isLocalConnected]).toEqual(['10.0.0.9', true]);
});

test('a machine on Ethernet that tells its Wi-Fi address as well stays connected', async () => {
  const { device, connector } = await createFakeDevice();
  await connector.connect();
  const info = { ip: { 'wlan0-ip': '192.168.9.4', 'eth0-0-ip': '10.0.0.7' } };
  // One of the two addresses is the one in use, so the other is no reason to leave it.
  device.report({ url: '/device/info', data: { level: 'notice', info } });
  expect([connector.isLocalConnected, device.deviceItem.ip]).toEqual([true, '10.0.0.7']);
  // Nor does it leave its cable for a moment's gap.
  device.lanAddresses.add('192.168.9.4');
  device.cloud.requestDevice.mockResolvedValue({ code: 0, data: { code: 0, data: { sn: 'SN7', ...info } } });
  device.lan.get('10.0.0.7')!.handleClose({ code: 1006, reason: 'lost' });
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  expect([connector.isLocalConnected, connector.ip]).toEqual([true, '10.0.0.7']);
});

test('an Ethernet address that the phone can’t reach does not disconnect a machine from its Wi-Fi', async () => {
  const { device, connector } = await createFakeDevice();
  await connector.connect();
  // Behind a restart the cable is there first.
  const ip = { 'wlan0-ip': '', 'eth0-0-ip': '192.168.9.4' };
  // The answer holds the ip object itself, not a copy, so the change made to it further down
  // alters later answers too.
  device.cloud.requestDevice.mockResolvedValue({ code: 0, data: { code: 0, data: { sn: 'SN7', ip } } });
  device.unplug();
  // In this interval the cloud offers only the Ethernet address, which doesn't answer. The
  // fruitless try must not keep the connector from the Wi-Fi address later.
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  ip['wlan0-ip'] = '10.0.0.7';
  device.report({ url: '/device/info', data: { level: 'notice', info: { ip } } });
  device.lanAddresses.add('10.0.0.7');
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  expect([connector.ip, connector.isLocalConnected]).toEqual(['10.0.0.7', true]);
});

test('finds a machine at its new address also when the cloud has not told that it was away', async () => {
  const { device, connector } = await createFakeDevice();
  await connector.connect();
  device.unplug();
  await vi.advanceTimersByTimeAsync(0);
  const info = { deviceCode: 'LR330', sn: 'SN7', ip: { 'wlan0-ip': '10.0.0.9' } };
  // Clearing forgets the questions sent so far, so the check below sees only those that the list
  // causes.
  device.cloud.requestDevice.mockClear().mockResolvedValue({ code: 0, data: { code: 0, data: info } });
  // Comes every few seconds while the user looks for a machine.
  device.account.updateBindDeviceList([{ ...device.deviceItem, isOnline: true }]);
  // A list that merely repeats that the machine is online must not set off a question, or one
  // would go out with each list.
  await vi.advanceTimersByTimeAsync(0);
  expect(device.cloud.requestDevice).not.toHaveBeenCalled();
  device.lanAddresses.add('10.0.0.9');
  // The cloud says "online" without having said "offline" before, and the new address has to be
  // found all the same.
  device.setCloud(true);
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  expect([connector.ip, connector.isLocalConnected]).toEqual(['10.0.0.9', true]);
});

test('finds a machine at its new address though the cloud loses the first answers', async () => {
  const { device, connector } = await createFakeDevice();
  await connector.connect();
  // All questions to the cloud fail during the first interval, so a search that gave up after one
  // failure would never learn the new address.
  device.cloud.requestDevice.mockRejectedValue(new Error('lost'));
  device.unplug();
  device.lanAddresses.add('10.0.0.9');
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL);
  const info = { deviceCode: 'LR330', sn: 'SN7', ip: { 'wlan0-ip': '10.0.0.9' } };
  device.cloud.requestDevice.mockResolvedValue({ code: 0, data: { code: 0, data: info } });
  await vi.advanceTimersByTimeAsync(2 * RECOVERY_INTERVAL);
  expect([connector.ip, connector.isLocalConnected]).toEqual(['10.0.0.9', true]);
});

test('a record that a Gavro sends by both channels is handled once, also when the cloud is late', async () => {
  const { device, connector, takeLog } = await createFakeDevice({ deviceInfo: { extId: 'CM420' } });
  device.extId = 'CM420';
  await connector.connect();
  takeLog();
  const record = { method: 'NOTIFY-RECORD', data: { name: 'platform/device/process', action: 'cancel' } };
  // The LAN brings the record first. The cloud's copy comes 1500 ms later and must still be
  // recognised as the same one.
  device.lan.get('10.0.0.7')!.handleMessage({ type: 'request', ...record });
  await vi.advanceTimersByTimeAsync(1500);
  device.report(record);
  expect(takeLog()).toEqual([]);
  // One LAN copy cancels one cloud copy. A second from the cloud is therefore a new event and has
  // to be handled.
  device.report(record);
  expect(takeLog()).toEqual(['cloud report']);
});

// In the background its timers run once a minute, and it takes longer to find out.
test.each([
  [12_000, 'goes on'],
  [265_000, 'goes on'],
  [12_000, 'is set back'],
] as const)(
  'reports that a LAN dead for %i ms has held back are handled once, and before its end, if the clock %s',
  async (ms, clock) => {
    const { device, connector, takeLog } = await createFakeDevice();
    await connector.connect();
    const lan = device.lan.get('10.0.0.7')!;
    const told: unknown[] = [];
    // Notes what is handled from the cloud and then throws for "lid", to show that one failing
    // report doesn't hold up those behind it.
    connector.mqttMessageHandler = ({ data }) => {
      device.log.push('told');
      const { info } = data as { info: string };
      told.push(info);
      if (info === 'lid') throw new Error('a report without its fields');
    };
    const reportOf = (info: string) => ({ level: 'warning', module: 'FIRE_RECOGNITION', info });
    const byLan = (info: string) =>
      lan.handleMessage({ type: 'request', method: 'REPORT', data: reportOf(info) });
    const byCloud = (info: string) => device.report({ url: '/fire/alarm', data: reportOf(info) });

    byCloud('brought before by the LAN');
    // The cloud may also be first: this copy and the LAN's "lid" 10 ms later are one and the same
    // report.
    byCloud('lid');
    await vi.advanceTimersByTimeAsync(10);
    byLan('lid');
    byLan('flame');
    await vi.advanceTimersByTimeAsync(500);
    // The LAN has died by now.
    const doubt = vi.spyOn(lan, 'doubt');
    // Pairs with the "flame" that the LAN has brought. The next three have no LAN copy left to
    // pair with, so exactly "flame", "lid" and "grave flame" must be told in the end.
    byCloud('flame');
    // Puts the clock back by an hour while reports are held, so ages worked out from the time of
    // day would be wrong.
    if (clock === 'is set back') vi.setSystemTime(Date.now() - 3_600_000);
    for (const info of ['flame', 'lid', 'grave flame']) byCloud(info);
    // A report that comes by the cloud alone is a reason to question the LAN.
    expect(doubt).toHaveBeenCalled();
    takeLog();
    await vi.advanceTimersByTimeAsync(ms);
    // As long as the LAN isn't known to be dead, its copies could still come, so nothing may be
    // told yet.
    expect(told).toEqual([]);
    device.unplug();
    expect(told).toEqual(['flame', 'lid', 'grave flame']);
    // The three reports have to come before the status, so that what the LAN held back is handled
    // before its end is announced.
    expect(takeLog()).toEqual(['reconnect', 'told', 'told', 'told', 'status false true']);
  },
);

test.each([
  ['another machine at the same address', { serialNumber: 'SN8' }],
  ['a model whose old protocol nobody knows', { extId: 'QB7', isNewProtocol: false }],
])('%s never gets the commands', async (_, other) => {
  const { device, connector } = await createFakeDevice();
  Object.assign(device, other);
  await connector.connect();
  // The size of 0 shows that the refused channel was closed and not left open without a user.
  expect([connector.isLocalConnected, device.lan.size]).toEqual([false, 0]);
  // "reply" is the cloud's answer, so the command went to the right machine although its LAN
  // address was refused.
  await expect(connector.request({ url: '/start' })).resolves.toBe('reply');
});

test('a model of the cloud never gets a LAN channel', async () => {
  const { device, connector, takeLog } = await createFakeDevice({ deviceCode: 'EW550' });
  await connector.connect();
  // Gives a retry two chances to show up. None may come, as there is no LAN channel to get back.
  await vi.advanceTimersByTimeAsync(RECOVERY_INTERVAL * 2);
  expect(takeLog()).not.toContain('lan 10.0.0.7');
  expect([connector.isFullyConnected, vi.getTimerCount()]).toEqual([true, 0]);
  device.setCloud(false);
  // The message names the cloud alone, unlike the one for a machine that could also have been
  // reached over the LAN.
  await expect(connector.connect()).rejects.toThrow('当前设备 mqtt 离线，无法连接');
});

test('nothing of an evicted connector stays behind', async () => {
  const { device, connector } = await createFakeDevice();
  device.unplug();
  await connector.connect();
  // The waiting retry and the listener at the account would both keep the connector alive, so they
  // are counted before and after.
  expect([vi.getTimerCount(), device.account.listenerCount('deviceOnlineChanged')]).toEqual([1, 1]);
  connector.disconnect(DisconnectReason.Unbind);
  expect([vi.getTimerCount(), device.account.listenerCount('deviceOnlineChanged')]).toEqual([0, 0]);
});

test('a channel that another connector has taken over outlives the eviction of this one', async () => {
  const { device, connector } = await createFakeDevice();
  await connector.connect();
  const channel = device.lan.get('10.0.0.7')!;
  // Replacing the handler is what makes the channel another connector's. From then on this
  // connector may not close it, even when it is unbound.
  channel.disconnectHandler = () => {};
  connector.disconnect(DisconnectReason.Unbind);
  expect(channel.isConnected).toBe(true);
});
