/*
 * Takes a machine through its set-up end to end, with a phone, a cloud, machines and one browser
 * page that all tests share. The first tests go through the page's own buttons; the later ones
 * send the calls of the native screens and follow their outcome in the notices that the phone
 * collects. The order of the tests matters: the first one adds the machine that the later ones
 * unbind and set up again, and the last one searches the console lines gathered until then.
 */
import { afterEach, expect, test } from 'vitest';
import { callPage } from '@/sim/phone/call';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { sleepPage } from './harness/page-clock';
import { startPhone } from './harness/phone';

const WIFI = 'Workshop';
const PASSWORD = 'orvel123';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 10 });
const log: string[] = [];
page.on('console', (line) => log.push(line.text()));

const { machineOf } = machines;
const tarvo = machineOf('LR360SIM0006');
const olderTarvo = machineOf('LR360SIM0007');

/**
 * A string has to match the whole name, so "Connect" doesn't also find a button whose name merely
 * contains it.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const row = ({ name }: { name: string }) =>
  page.getByRole('listitem').filter({ has: page.getByText(name, { exact: true }) });
/**
 * Gives a falsy value while nothing is connected, so a poll goes on until the serial number is
 * there.
 */
const connectedSerial = () =>
  page.evaluate(() => QO.deviceManager.connected.value && QO.deviceManager.deviceInfo.value.snCode);

/** The settings of a connected machine open, unless its connection took longer than the list waits. */
async function returnToList(): Promise<void> {
  // A timeout becomes `false` and not a failure: the list is then still open and there is nothing
  // to leave.
  const opened = page.waitForURL(/deviceSetting/, { timeout: 5000 }).then(() => true);
  if (await opened.catch(() => false)) await button('Back').click();
}

async function enterPassword(password: string): Promise<void> {
  // `fill` replaces what the field holds, so a second attempt needn't clear the wrong password
  // first.
  await page.getByPlaceholder('Password').fill(password);
  // After the first tap, "Cancel" takes the place of this button: the second tap must not hit it.
  await button('Connect').dblclick();
}

/** The page's messages to the native screens with this name, oldest first. */
const pushed = (name: string) =>
  phone.notices.flatMap(({ value }) => {
    // The payload is wrapped because `flatMap` would otherwise flatten one that is itself a list,
    // as that of `bleDeviceList` is. So there is one element per notice, and `at(-1)` is the
    // latest whole list.
    const notice = value as { name: string; payload: unknown } | undefined;
    return notice?.name === name ? [notice.payload] : [];
  });

/**
 * Checks only that the call was answered with success. What came of it is told by a later notice,
 * which the caller has to poll for.
 */
async function callNative(url: string, payload?: object): Promise<void> {
  expect(await callPage(`ble/${url}`, payload, { address: phone.address })).toMatchObject({
    code: 'SUCCESS',
  });
}

// Nothing here empties the list, so an error in one test also fails those after it.
afterEach(() => expect(errors).toEqual([]));

test('a new machine is found, given the Wi-Fi, bound, listed and connected', async () => {
  const pair = async () => {
    await button('打开设备列表').click();
    await button('Add a device').click();
    await button('Tarvo').click();
    await button(WIFI).waitFor();
  };
  await pair();
  // The phone still holds the link of the page that has ended.
  await page.reload();
  await pair();
  await button(WIFI).click();
  await enterPassword('wrong password');
  await page.getByText('Wrong password', { exact: true }).waitFor();
  // A machine that is unplugged while it joins is not reported as added.
  await enterPassword(PASSWORD);
  // The power goes right after the tap on "Connect", while the machine is still joining.
  tarvo.setSwitches({ power: false });
  await page.getByText('The Bluetooth connection failed.').waitFor();
  tarvo.setSwitches({ power: true });
  await button('Try again').click();
  // The new attempt begins at the list of networks, so the network is chosen again and the
  // password entered again.
  await button(WIFI).click();
  await enterPassword(PASSWORD);
  await page.getByText('Device added').waitFor();
  await button('Done').click();

  await row(tarvo).click();
  await expect.poll(connectedSerial).toBe(tarvo.model.sn);
  // The next test begins at the device list, so this one has to end there.
  await returnToList();
});

test('a new machine with older firmware is set up, too, and asks for its button', async () => {
  await button('Add a device').click();
  await button('Tarvo').click();
  await button(WIFI).click();
  await enterPassword(PASSWORD);
  await page.getByText('Device added').waitFor();
  await button('Done').click();

  await row(olderTarvo).click();
  // The press must not come before the machine waits for it, so the test polls for that first.
  await expect.poll(() => olderTarvo.admission.isWaitingForButton).toBe(true);
  olderTarvo.pressButton();
  await expect.poll(connectedSerial).toBe(olderTarvo.model.sn);
  await returnToList();
});

test('the native screens unbind a machine and set it up again', async () => {
  const { cloudId, sn } = tarvo.model;
  await callNative('unBindDevice', { deviceId: cloudId });
  // Counts from the start of the phone, so an exact length holds only as long as no earlier test
  // causes this notice.
  await expect.poll(() => pushed('bleUnBindSuccess')).toHaveLength(1);
  await row(tarvo).waitFor({ state: 'detached' });

  await callNative('checkPermission');
  await callNative('scanDevice');
  // A scan may report several lists, so the latest counts. It has to hold exactly this one
  // machine, since `toMatchObject` also compares the length of arrays.
  await expect.poll(() => pushed('bleDeviceList').at(-1)).toMatchObject([{ name: 'Tarvo-0006' }]);
  const [found] = pushed('bleDeviceList').at(-1) as { uuid: string; name: string }[];
  await callNative('connectDevice', { uuid: found!.uuid, name: found!.name });
  await expect.poll(() => pushed('bleConnectSuccess')).toHaveLength(1);
  await callNative('startConfigWifi');
  await expect.poll(() => pushed('bleStartBleConfigWifiFinish')).toHaveLength(1);
  await callNative('setWifi', { wifiName: WIFI, password: PASSWORD });
  await expect
    .poll(() => pushed('bleSetWifiSuccess'))
    .toEqual(
      ['setWifiInfo', 'connectRouter', 'connectNetwork'].map((currentSetWifiStep) => ({
        currentSetWifiStep,
      })),
    );
  await callNative('bindDevice');
  await expect.poll(() => pushed('bleTokenInitSettled')).toEqual([{ outcome: 'saved' }]);
  expect(pushed('bleBindSuccess')).toEqual([{}]);
  // The ids were read before the machine was unbound: bound again, it has to come back under the
  // same ones.
  expect(pushed('bleBoundDevice')).toMatchObject([{ deviceId: cloudId, sn }]);
  await callNative('sendDisconnectCommand');
  await callNative('disconnectDevice');
  await row(tarvo).waitFor();
});

test.each([20, 45, 100])('the set-up also works if the phone sleeps %i s in each step', async (seconds) => {
  const { cloudId, sn } = tarvo.model;
  // How many notices of each name there were before this case; `news` skips that many. After the
  // test above, `bleSetWifiSuccess` has come three times, so the first case looks from index 3 on.
  const before = new Map<string, number>();
  const news = (name: string) => pushed(name).slice(before.get(name) ?? 0);
  for (const { value } of phone.notices) {
    const { name = '' } = (value ?? {}) as { name?: string };
    before.set(name, (before.get(name) ?? 0) + 1);
  }
  /** Whatever the machine answers has to wait until the phone wakes. */
  const step = async (url: string, push: string, payload?: object) => {
    await callNative(url, payload);
    await sleepPage(page, seconds * 1000, 300);
    await expect.poll(() => news(push)).not.toHaveLength(0);
  };
  await step('unBindDevice', 'bleUnBindSuccess', { deviceId: cloudId });
  await callNative('checkPermission');
  await step('scanDevice', 'bleDeviceList');
  await expect.poll(() => news('bleDeviceList').at(-1)).toMatchObject([{ name: 'Tarvo-0006' }]);
  const [found] = news('bleDeviceList').at(-1) as { uuid: string; name: string }[];
  await step('connectDevice', 'bleConnectSuccess', { uuid: found!.uuid, name: found!.name });
  await step('startConfigWifi', 'bleStartBleConfigWifiFinish');
  await step('setWifi', 'bleSetWifiSuccess', { wifiName: WIFI, password: PASSWORD });
  // `step` is content with the first notice, but the Wi-Fi set-up reports three stages, so the
  // rest are awaited before binding.
  await expect.poll(() => news('bleSetWifiSuccess')).toHaveLength(3);
  await step('bindDevice', 'bleBindSuccess');
  await expect.poll(() => news('bleBoundDevice')).toMatchObject([{ deviceId: cloudId, sn }]);
  // A failure that was followed by a success would pass the steps above, so it is looked for
  // separately.
  expect([...news('bleBindFailed'), ...news('bleSetWifiFailed')]).toEqual([]);
  await callNative('disconnectDevice');
  await row(tarvo).waitFor();
});

test("the log contains no secret of a machine's set-up", () => {
  // The third secret is computed for the first user of the cloud, the one that the machine gets
  // bound to here.
  const secrets = [PASSWORD, 'wrong password', tarvo.admission.setUp(cloud.state.users[0]!.uuid)];
  // Compares the offending lines themselves, so a failure shows which ones they are.
  expect(log.filter((line) => secrets.some((secret) => line.includes(secret)))).toEqual([]);
});
