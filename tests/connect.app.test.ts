/*
 * Connects simulated machines through the app's own device list and checks how connections begin,
 * break and come back, over the LAN, the cloud and USB. A test changes the switches of a machine
 * or the logins of the cloud, lets the page's fast clock run, and polls connection() until the
 * app's view fits. All tests share one page, phone, cloud and set of machines. Each one therefore
 * relies on the device list being open and on the logins being restored by the test before.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright';
import { afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { EventEmitter } from '@/common/events';
import type { AccountMqttClient } from '@/main/device/cloud/account-mqtt-client';
import type { MachineSwitches } from '@/sim/machines/machine';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { passPageTime } from './harness/page-clock';
import { startPhone } from './harness/phone';

declare global {
  /** Whether the list showed a machine as reachable after each of the answers missed in a row. */
  var shownAtMisses: (boolean | undefined)[];
  var mqttClient: AccountMqttClient;
}

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const sablo = machines.machineOf('LR320SIM0001');
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 25 });

/**
 * The heading has to match in full, so a machine whose name only contains this one is not found.
 */
const card = (name: string) =>
  page.locator('article').filter({ has: page.getByRole('heading', { name, exact: true }) });
const button = (name: string) => page.getByRole('button', { name, exact: true });

async function turn(switches: Partial<MachineSwitches>): Promise<void> {
  sablo.setSwitches(switches);
  // Read only after the switches are set, so that the wait covers this change.
  await sablo.ready;
}

/** How the current device is connected, as the app itself sees it. */
const connection = () =>
  page.evaluate(() => {
    // Joins two sources: the extension service knows the current device, and the device manager
    // knows its local and cloud links. Without a current device, both links are undefined.
    const { kwsExtService } = KWS;
    const ext = kwsExtService.ext();
    const { localConnected, cloudConnected } =
      QO.deviceManager.connectStatus[kwsExtService.currentInstanceId()!] ?? {};
    return {
      extId: ext?.id,
      connected: Boolean(ext?.connected && kwsExtService.connected()),
      localConnected,
      cloudConnected,
    };
  });

const SABLO = { extId: 'SabloMax', connected: true };
/**
 * Stands for a machine connected over both links. As it is compared with toEqual, a connection
 * that has only one of them doesn't pass.
 */
const WHOLE = { ...SABLO, localConnected: true, cloudConnected: true };

async function connectSablo(): Promise<void> {
  await turn({ lan: true, cloud: true, usb: false });
  // Without exact, the name is also found within 已连接, so this works for a machine that is already
  // connected, too.
  await card('Sablo Max').getByRole('button', { name: '连接' }).click();
  // This also runs in a beforeAll, where expect.poll can't be used because it needs a running
  // test.
  await vi.waitFor(async () => expect(await connection()).toEqual(WHOLE));
}

// Opens the device list, on which the tests below start. One that leaves the list has to open it
// again.
beforeAll(async () => {
  await button('设备服务调试').click();
  await button('进入设备列表').click();
  await card('Sablo Max').waitFor();
});

// The list of errors is never emptied here, so one error also fails the tests after it.
afterEach(() => expect(errors).toEqual([]));

describe('a tap connects', () => {
  test.each([
    { road: 'the LAN', switches: { cloud: false }, local: true, online: false },
    { road: 'the cloud', switches: { lan: false }, local: false, online: true },
    { road: 'a USB cable', switches: { lan: false, cloud: false, usb: true }, local: true, online: false },
  ])('over $road', async ({ switches, local, online }) => {
    // The row's switches come last and override the defaults. For the cable this gives lan false,
    // cloud false and usb true. Naming all three keeps the row before from having an effect.
    await turn({ lan: true, cloud: true, usb: false, ...switches });
    // The label follows the cloud alone: a machine that is reachable only over the LAN or USB
    // reads 离线. Waiting for it makes sure that the list has noticed the switches before the tap.
    await card('Sablo Max')
      .getByText(online ? '在线' : '离线')
      .waitFor();
    if ('usb' in switches) await card('Sablo Max').getByText('USB').waitFor();
    await card('Sablo Max').getByRole('button', { name: '连接' }).click();
    await card('Sablo Max').getByRole('button', { name: '已连接' }).waitFor();
    await expect.poll(connection).toEqual({ ...SABLO, localConnected: local, cloudConnected: online });
    // Lets the machine go, so that the next row really has to connect.
    await page.evaluate(() => KWS.kwsExtService.clearDevice());
  });
});

describe('the phone asks for the machine’s button', () => {
  let screen: Page;
  /** Checks in every frame, as on this page's fast clock the wait for the button is soon over. */
  const shown = (text: string) =>
    screen.waitForFunction((title) => document.querySelector('dialog[open] h2')?.textContent === title, text);

  beforeAll(async () => {
    // A page made by the browser itself has its own context, so the phone's screen shares no
    // storage with the app's page.
    screen = await page.context().browser()!.newPage();
    await screen.goto(`http://${phone.address}:12332/`);
    await turn({ lan: true, cloud: true, usb: false });
    // The app asks for the button only once its list has the machine's address again: another machine may have got that.
    await passPageTime(page, 15_000);
  });

  test('and notices when it is pressed', async () => {
    // The machine has admitted this phone in earlier tests and would not ask for the button again.
    sablo.admission.forgetUsers();
    await card('Sablo Max').getByRole('button', { name: '连接' }).click();
    await shown('Press the button on the machine');
    // A press counts only while the machine is waiting for it, and the dialog on the phone alone
    // doesn't prove that.
    await expect.poll(() => sablo.admission.isWaitingForButton).toBe(true);
    sablo.pressButton();
    await shown('Connected');
    await expect.poll(connection).toEqual(WHOLE);
    await page.evaluate(() => KWS.kwsExtService.clearDevice());
  });

  test.each([
    ['按键超时410', 'Nobody pressed the button'],
    ['按键被打断503', 'The machine is busy'],
    ['占用409', 'Somebody else is connecting'],
    ['parity 511', 'The machine could not open a session'],
    ['按键成功', 'Connected'],
  ])('%s ends with "%s"', async (scenario, ending) => {
    // Goes from the device list back to the page with the buttons for the scenarios. The list is
    // then opened again with the chosen scenario in force.
    await page.goBack();
    await button(scenario).click();
    await button('进入设备列表').click();
    await card('LR330').getByRole('button', { name: '连接' }).click();
    await shown(ending);
    await page.goBack();
    // Ends the scenario, so that the list opened next shows the usual machines again.
    await button('关闭').click();
    await button('进入设备列表').click();
    await page.evaluate(() => KWS.kwsExtService.clearDevice());
  });
});

describe('a machine that was unplugged and plugged in again is connected without a tap', () => {
  beforeAll(connectSablo);

  // Gives six cases: the LAN, the cloud and both together, each for 1 s and for 60 s. Each case
  // ends fully connected, which is where the next one starts.
  test.each(
    [['lan'], ['cloud'], ['lan', 'cloud']].flatMap((plugs) => [1, 60].map((seconds) => ({ plugs, seconds }))),
  )('$plugs for $seconds s', async ({ plugs, seconds }) => {
    // Turns the names into switches: ['lan', 'cloud'] with false becomes { lan: false, cloud:
    // false }.
    const all = (isIn: boolean) => turn(Object.fromEntries(plugs.map((plug) => [plug, isIn])));
    await all(false);
    await passPageTime(page, seconds * 1000);
    // After a single second the app may not have noticed the loss yet, so only the long break is
    // checked for it.
    if (seconds > 1) expect(await connection()).not.toEqual(WHOLE);
    await all(true);
    await expect.poll(connection).toEqual(WHOLE);
  });
});

test('a router that restarts gives a machine the address of one that is off, and the other way round', async () => {
  const laser = machines.machineOf('LR380SIM0005');
  const { address } = laser;
  const plug = async (isIn: boolean) => {
    // Both links go together, or the machine would stay connected over the other one.
    laser.setSwitches({ lan: isIn, cloud: isIn });
    await laser.ready;
  };
  // With the Sablo Max off, its address is free for the laser.
  await turn({ power: false });
  await card('LR380').getByRole('button', { name: '连接' }).click();
  const whole = { ...WHOLE, extId: 'LR380' };
  await expect.poll(connection).toEqual(whole);
  // The list of the machines, which follows their addresses, is not open now.
  await page.goBack();
  await expect.poll(() => page.evaluate(() => QO.onlineDeviceManager.isScanning)).toBe(false);

  // The laser first takes the address of the machine that is off, then gets its own back. The loss
  // has to be noticed before each move, as otherwise the old connection could pass for the new
  // one.
  for (const next of [sablo.address, address]) {
    await plug(false);
    await expect.poll(connection).toMatchObject({ connected: false });
    laser.moveTo(next);
    await plug(true);
    await expect.poll(connection).toEqual(whole);
  }

  // From here on the two machines swap addresses while both are on, so an answer at the laser's
  // last address comes from the wrong machine.
  const { address: other } = sablo;
  await plug(false);
  await expect.poll(connection).toMatchObject({ connected: false });
  sablo.moveTo(address);
  await turn({ power: true });
  // The laser refuses a key that is not its own.
  await passPageTime(page, 30_000);
  laser.moveTo(other);
  await plug(true);
  await expect.poll(connection).toEqual(whole);
  // The list was left above, and the tests below need it.
  await button('进入设备列表').click();
});

test('the log of the connected machine reaches the cloud', async () => {
  await connectSablo();
  await page.evaluate(() => KWS.kwsExtService.uploadDeviceLog());
  const lastNotice = () =>
    phone.notices.findLast(({ value }) => (value as { name?: string }).name === 'deviceLogStatus');
  // The upload reports its end by a notice to the phone, so the newest notice of this name is
  // polled.
  await expect.poll(() => lastNotice()?.value).toMatchObject({ payload: { status: 'success' } });
  // Expects a single object in the whole cloud, so no earlier test may leave one there.
  expect([...cloud.state.objects.keys()]).toEqual([expect.stringContaining('SabloMax_firmware_log_')]);
});

test('a dead machine shows offline at the third missed answer', async () => {
  const dead = machines.machineOf('LR330SIM0003');
  await page.evaluate((address) => {
    const { ping } = QoApi;
    // Keeps the real method with its receiver, because the property is replaced below.
    const ask = ping.pingOnceCheck.bind(ping);
    // This is the list's own row, not a copy of its values, so later changes of isLocalOnline can
    // be read from it.
    const row = QO.onlineDeviceManager.deviceList.find(({ ip }) => ip === address)!;
    globalThis.shownAtMisses = [];
    ping.pingOnceCheck = async (target, timeout) => {
      const isAnswered = await ask(target, timeout).catch(() => false);
      if (target !== address) return isAnswered;
      // An answer starts the count again, so only misses in a row are kept. After a miss, the row
      // is read in a timer, when the caller has had the chance to deal with it.
      if (isAnswered) shownAtMisses = [];
      else setTimeout(() => shownAtMisses.push(row.isLocalOnline));
      return isAnswered;
    };
  }, dead.address);
  dead.setSwitches({ lan: false });
  // The machine still shows as reachable after the first two misses and is offline after the
  // third.
  await expect.poll(() => page.evaluate(() => shownAtMisses.slice(0, 3))).toEqual([true, true, false]);
});

test('a lost machine comes back though the login has ended, and its renewal, too', async () => {
  await connectSablo();
  const { tokens, users } = cloud.state;
  const { token } = phone.login;
  // The cloud doesn't know this token, and the old one is deleted next, so neither login is valid
  // while the machine is away.
  phone.login.token = 'renewed';
  tokens.delete(token);
  await expect.poll(() => page.evaluate(() => localStorage.uToken)).toBe('renewed');
  await turn({ lan: false, cloud: false });
  await expect.poll(connection).toMatchObject({ connected: false });
  await turn({ lan: true });
  // Only the local link is expected, as the cloud is still switched off.
  await expect.poll(connection).toMatchObject({ connected: true, localConnected: true });

  tokens.set(token, users[0]!);
  phone.login.token = token;
  // Waits until the page has the valid token again, or the next test would start with the ended
  // login.
  await expect.poll(() => page.evaluate(() => localStorage.uToken)).toBe(token);
});

test('the machine of a user is disconnected when the phone signs in somebody else', async () => {
  await connectSablo();
  const { tokens, users } = cloud.state;
  const { token } = phone.login;
  // The phone gets the other user's token before the old one ends, so the page finds the new login
  // when it looks for one.
  phone.login.token = cloud.state.signIn(users[1]!);
  tokens.delete(token);
  // The last user's list is gone, and so is his laser.
  await card('Sablo Max').waitFor({ state: 'detached' });
  await expect.poll(connection).toMatchObject({ connected: false });
  // Checks the machine's side as well: the app could call itself disconnected and still hold a
  // socket.
  await vi.waitFor(() => expect(sablo.connections).toBe(0));

  tokens.set(token, users[0]!);
  // Has to come before the next line, which overwrites the only reference to the other user's
  // token.
  tokens.delete(phone.login.token);
  phone.login.token = token;
  await card('Sablo Max').waitFor();
});

test('fifty plug cycles leave no more timers, sockets and objects behind than one', async () => {
  const devTools = await page.context().newCDPSession(page);
  // Performance.getMetrics returns its counts only after this.
  await devTools.send('Performance.enable');

  async function plugCycle() {
    await turn({ power: false });
    // The loss has to be seen before the power returns. Otherwise a cycle could end without any
    // reconnection.
    await expect.poll(connection).toMatchObject({ connected: false });
    await turn({ power: true });
    await expect.poll(connection).toEqual(WHOLE);
  }
  async function leftovers() {
    // The browser keeps logged objects in memory.
    await devTools.send('Runtime.discardConsoleEntries');
    // Objects that are merely waiting to be collected would otherwise count as left behind.
    await devTools.send('HeapProfiler.collectGarbage');
    const { metrics } = await devTools.send('Performance.getMetrics');
    const ofPage = await page.evaluate(() => {
      // Counts the listeners of all events on both emitters: two events with two listeners and one
      // make 3.
      const emitters = [QO.deviceManager.ext.value, mqttClient] as unknown as EventEmitter[];
      return {
        sockets: pageResources.sockets.size,
        timers: pageResources.timers.size,
        emitted: emitters.flatMap((it) => it.eventNames().flatMap((name) => it.listeners(name))).length,
      };
    });
    return {
      ...ofPage,
      listeners: metrics.find(({ name }) => name === 'JSEventListeners')!.value,
      atTheMachine: sablo.connections + sablo.listenerCount('report'),
    };
  }
  /** Running requests have timers, too, so the smallest of several measurements counts. */
  async function settled() {
    // Looks ten times with 50 ms of real time in between, not of the page's fast clock.
    const looks = [];
    for (let look = 0; look < 10; look++) {
      looks.push(await leftovers());
      await sleep(50);
    }
    // Takes the smallest value of each count on its own, so they may come from different looks.
    // Timers of 5, 3 and 4 give 3.
    return looks.reduce(
      (least, look) =>
        Object.fromEntries(
          Object.entries(least).map(([name, count]) => [
            name,
            Math.min(count, look[name as keyof typeof look]),
          ]),
        ) as typeof look,
    );
  }

  await connectSablo();
  await plugCycle();
  const afterOne = await settled();
  // Starts at 1 because one cycle has already run: 49 more make fifty.
  for (let cycle = 1; cycle < 50; cycle++) await plugCycle();
  // Returns the counts that have grown, with their names, so a failure shows what was left behind.
  // If timers went from 3 to 4, it gives ['timers', 4]. Smaller counts are fine.
  const findLeaks = async () =>
    Object.entries(await settled()).filter(
      ([name, count]) => count > afterOne[name as keyof typeof afterOne],
    );
  // Some work of the last cycle may still be running.
  await expect.poll(findLeaks).toEqual([]);
});
