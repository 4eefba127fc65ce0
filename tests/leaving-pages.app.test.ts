/*
 * Leaves pages of the app at awkward moments, by "back", a lost machine or an expired sign-in, and
 * checks that no popup or toast stays behind and that the right message appears. The page, the
 * machines and the sign-in are shared, and later tests build on where earlier ones end, so their
 * order matters. Calls to the phone's Bluetooth are read from the frames that the page sends.
 */
import { afterEach, expect, test } from 'vitest';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const laser = machines.machineOf('LR360SIM0004');
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 3 });

/** What the phone's Bluetooth was asked for, in the order of the calls. */
const bluetooth: string[] = [];
// Playwright reports a socket when it opens, so the one from the first load would be missed. The
// reload below opens it anew with the listener in place.
page.on('websocket', (socket) =>
  socket.on('framesent', ({ payload }) => {
    // A frame with `"method":"scanBlueToothDevice"` adds that name; one without such a method
    // gives undefined and is passed over.
    const [, method] = /"method":"(\w+BlueToothDevice)"/.exec(String(payload)) ?? [];
    if (method) bluetooth.push(method);
  }),
);
await page.reload();

const button = (name: string) => page.getByRole('button', { name, exact: true });
const popup = page.locator('.ovd-popup:visible');
/** A toast may be gone before the test looks for the second time: the page itself does so with every frame. */
const said = (text: string) =>
  page.waitForFunction((part) => document.body.textContent?.includes(part), text);
const openList = async () => {
  await button('打开设备列表').click();
  await page.getByRole('listitem').first().waitFor();
};

afterEach(() => expect(errors).toEqual([]));

test('"back" leaves neither the connect guide nor a report over the next page', async () => {
  await openList();
  await button("Can't connect?").click();
  await button('Tarvo').click();
  await button('Still not connected? Find the problem').click();
  await page.locator('.select-device').getByRole('listitem').first().click();
  await button('Send a report').click();
  await page.getByText('Connect the device by cable').waitFor();
  await page.goBack();
  await button('打开设备列表').waitFor();
  await expect.poll(() => page.locator('.ovd-toast, .ovd-popup:visible').count()).toBe(0);
  // A popup that had locked the scrolling of the body without releasing it would show here.
  expect(await page.evaluate(() => getComputedStyle(document.body).overflow)).toBe('visible');
});

test('who has tapped a machine that does not answer can go back at once, perhaps to stop another one', async () => {
  const silent = machines.machineOf('PV210SIM0030');
  // Without an answer the connecting goes on, which leaves time to tap "Back" in the middle of it.
  silent.setSwitches({ silent: true });
  await button('打开设备连接框').click();
  await popup.getByRole('listitem').filter({ hasText: silent.name }).first().click();
  await page.getByText('Connecting', { exact: true }).waitFor();
  await button('Back').click();
  await expect.poll(() => popup.count()).toBe(0);
  expect(await page.getByText('Connection failed').count()).toBe(0);
  // The machine is shared with the following tests, so it has to answer again.
  silent.setSwitches({ silent: false });
});

test.each([
  ['searches', 'Set up your Tarvo', ['scanBlueToothDevice', 'stopScanBlueToothDevice']],
  ['is linked', 'Choose a network', ['connectBlueToothDevice', 'stopScanBlueToothDevice']],
])('"back" ends the set-up while it %s, without a message', async (_, title, calls) => {
  await openList();
  // Empties the same array that the listener fills, so the calls of earlier tests don't count.
  bluetooth.length = 0;
  await button('Add a device').click();
  await button('Tarvo').click();
  await page.getByRole('dialog', { name: title }).waitFor();
  // The first call shows that the set-up has really reached the state in which it is to be left.
  await expect.poll(() => bluetooth).toContain(calls[0]);
  await page.goBack();
  // The order counts: the scan is stopped first and the link is closed last, even if the set-up
  // was still searching.
  await expect.poll(() => bluetooth.slice(-2)).toEqual([calls[1], 'disconnectBlueToothDevice']);
  await expect.poll(() => popup.count()).toBe(0);
  expect(await page.locator('.ovd-toast').count()).toBe(0);
});

test('who removes a machine can go back before the cloud answers, and is still told of a failure', async () => {
  await openList();
  await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
  // Holds back the answer of the cloud until the test calls `fail`. The promise runs its function
  // at once, so the real `resolve` is in place before the request.
  let fail = () => {};
  const failed = new Promise<void>((resolve) => {
    fail = resolve;
  });
  await page.route('**/unbind-device', (route) => failed.then(() => route.abort()));
  await button('Remove device').click();
  await button('Remove').click();
  await page.getByText('Loading', { exact: true }).waitFor();
  await button('Back').click();
  await page.waitForURL(/deviceManage/);
  fail();
  await said(`Remove device ${laser.name}: `);
  expect(page.url()).toContain('deviceManage');
  // A later test answers the same request in its own way.
  await page.unroute('**/unbind-device');
  await page.goBack();
});

test('the settings of a lost machine close, with what is open on them, and say why', async () => {
  await openList();
  await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
  await button('Basic information').click();
  await page.getByTestId('setting-edit-name-icon').click();
  await popup.waitFor();
  // Both links stay off after this test; the last but one test turns them on again.
  laser.setSwitches({ lan: false, cloud: false });
  await said('The device is disconnected');
  await page.waitForURL(/deviceManage/);
  // The popup for the name was open on the settings and has to go with them.
  await expect.poll(() => popup.count()).toBe(0);
  expect(await page.evaluate(() => getComputedStyle(document.body).overflow)).toBe('visible');
  await page.goBack();
});

test('a login that expires during the set-up says so and leads to the sign-in', async () => {
  await openList();
  await button('Add a device').click();
  await button('Tarvo').click();
  await button('Workshop').click();
  // The cloud's answer is replaced by one with the code that the app must take for an expired
  // sign-in.
  await page.route('**/user-bind-code', (route) => route.fulfill({ json: { code: 20101 } }));
  await page.getByPlaceholder('Password').fill('orvel123');
  await button('Connect').click();
  await said('Your sign-in has expired');
  await page.waitForURL(/login/);
  await expect.poll(() => popup.count()).toBe(0);
});

test('a login that expires while a machine is removed says so, too, and leads to the sign-in', async () => {
  // The machine was cut off two tests ago. The form filled in next is there because the previous
  // test ended at the sign-in.
  laser.setSwitches({ lan: true, cloud: true });
  await page.fill('#account', 'demo@orvel.test');
  await page.fill('#password', 'orvel123');
  await button('Sign in').click();
  await openList();
  await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
  await page.route('**/unbind-device', (route) => route.fulfill({ json: { code: 20101 } }));
  await button('Remove device').click();
  await button('Remove').click();
  await said('Your sign-in has expired');
  // The message must not stay over the sign-in page.
  await expect.poll(() => page.locator('.ovd-toast').count()).toBe(0);
  await page.getByText('Welcome back').waitFor();
});

test('the first of two device selectors tells its caller that it was closed; without a sign-in both are empty', async () => {
  const open = () =>
    page.evaluate(() => {
      const { deviceSelectorPopup } = QO.useExtCenterStore();
      // Leaves a mark on the body, which the test can read from outside the page.
      const onCancel = () => document.body.setAttribute('data-cancelled', '');
      deviceSelectorPopup({ isShowInPopUp: true, onCancel });
    });
  await open();
  await page.getByText('No device found').waitFor();
  // No mark yet, so the one awaited below comes from opening the second selector, which closes the
  // first.
  expect(await page.locator('[data-cancelled]').count()).toBe(0);
  await open();
  await page.locator('[data-cancelled]').waitFor();
});
