/*
 * Checks in a browser page that a tap in the device list connects the machine the user meant, even
 * if the list moves, a page is still loading or another machine is connected meanwhile. The tests
 * share one app and page and run in order, so the first three go back from the list when they are
 * done.
 */
import { expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const SETTINGS_PAGE = /DeviceSetting[^/]*\.js/;
const [TAPPED, OTHER] = ['LR360SIM0004', 'LR360SIM1004'];
const GAVRO = 'CM420SIM0042';
const app = await startNativeScreens({ twins: [TAPPED] });
const { cloud, page, connect, machineOf } = app;

/**
 * Exact, as "Remove" would otherwise also match "Remove device".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const row = (sn: string) =>
  page.getByRole('listitem').filter({ has: page.getByText(machineOf(sn).name, { exact: true }) });

test('a tap on a second machine while the page of the first one opens does not connect it', async () => {
  await button('打开设备列表').click();
  let load = () => {};
  const loaded = new Promise<void>((resolve) => {
    load = resolve;
  });
  // Listens before the tap, so that the request can't be missed.
  const asked = page.waitForRequest(SETTINGS_PAGE);
  // Holds back the script of the settings page until load() is called, which keeps the page
  // opening for as long as the test needs.
  await page.route(SETTINGS_PAGE, async (route) => {
    await loaded;
    await route.continue();
  });
  await row(TAPPED).click();
  await asked;
  // Playwright clicks only an element that can receive the click, so running into the timeout
  // shows that the row is out of reach.
  await expect(row(OTHER).click({ timeout: 1000 })).rejects.toThrow();
  load();
  await page.getByTestId('setting-deviceName-text').waitFor();
  expect(await app.call('deviceInfo')).toMatchObject({ snCode: TAPPED });
  await button('Back').click();
  await row(TAPPED).waitFor();
  await page.goBack();
});

/** Which taps arrive just after the list has moved: where the machine was, and at the row above it. */
const tapAfterMove = (sn: string, observed: string, change: MutationObserverInit) =>
  page.evaluate(
    async ([name, observed, change]) => {
      const rows = [...document.querySelectorAll<HTMLElement>('.device-list__row')];
      const at = rows.findIndex(({ textContent }) => textContent!.includes(name));
      rows[at]!.scrollIntoView({ block: 'center' });
      // The place is measured before the list moves, as the user aims at what he still sees.
      const { x, bottom } = rows[at]!.getBoundingClientRect();
      await new Promise<void>((resolve) => {
        new MutationObserver(() => resolve()).observe(document.querySelector(observed)!, change);
      });
      await new Promise((resolve) => setTimeout(resolve, 200));
      const arrives = (row: Element) => {
        let isThere = false;
        const take = (event: Event) => {
          // Keeps the click from the app's own handlers, so that a tap that arrives connects
          // nothing. If something further up stops the event first, isThere stays false.
          event.stopImmediatePropagation();
          isThere = true;
        };
        row.addEventListener('click', take, { capture: true });
        const touch = { bubbles: true, cancelable: true, detail: 1, pointerType: 'touch' };
        row.dispatchEvent(new PointerEvent('click', touch));
        row.removeEventListener('click', take, true);
        return isThere;
      };
      // Close to the lower edge, where the next row appears first when the list moves up.
      const there = document.elementFromPoint(x + 5, bottom - 5)!.closest('button')!;
      return { there: arrives(there), above: arrives(rows[at - 1]!) };
    },
    [machineOf(sn).name, observed, change] as const,
  );

test('a tap that comes while the list moves up after loading does not connect the next machine', async () => {
  await button('打开设备列表').click();
  await row(GAVRO).waitFor();
  // This first visit makes the list known, so the next one shows its rows although their request
  // is held back.
  await page.goBack();
  let answer = () => {};
  const isAnswered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route('**/bind-devices', async (route) => {
    await isAnswered;
    await route.continue();
  });
  await button('打开设备列表').click();
  await row(GAVRO).waitFor();
  // By then its rows have been read.
  await page.waitForTimeout(1000);
  // Not awaited yet: it waits for the list to move, which happens only after answer().
  const taps = tapAfterMove(GAVRO, '.ovd-load-refresh__track', { attributeFilter: ['style'] });
  answer();
  expect(await taps).toEqual({ there: false, above: false });
  await page.unroute('**/bind-devices');
  await page.goBack();
});

test('a tap on a machine that has just left the list does not connect the one that takes its place', async () => {
  const machine = machineOf(GAVRO);
  await button('打开设备列表').click();
  await row(GAVRO).waitFor();
  await page.waitForTimeout(1000);
  const taps = tapAfterMove(GAVRO, '.device-list', { childList: true });
  cloud.state.devices.unbind(machine.model.cloudId);
  // The row that moved into the gap refuses the tap, while the one above, which kept its place,
  // still takes it.
  expect(await taps).toEqual({ there: false, above: true });
  await page.goBack();
  // The machine comes back to its owner.
  machine.setSwitches({ cloud: false });
  machine.setSwitches({ cloud: true });
});

test('the settings are those of the tapped machine, whichever the native screens connect', async () => {
  await button('打开设备列表').click();
  await row(TAPPED).waitFor();
  // The slow answers leave time for the other machine to be connected while the settings of the
  // tapped one are opening.
  machineOf(TAPPED).setSwitches({ answerDelay: 500 });
  await row(TAPPED).click();
  await connect(OTHER);
  const name = page.getByTestId('setting-deviceName-text');
  await expect.poll(() => name.textContent()).toBe(machineOf(TAPPED).name);

  await button('Remove device').click();
  await button('Remove').click();
  await page.getByText('was removed from your account').waitFor();
  // The removal must have hit the tapped machine and not the connected one, whose row stays.
  await row(OTHER).waitFor();
  await row(TAPPED).waitFor({ state: 'detached' });
  expect(app.errors).toEqual([]);
});
