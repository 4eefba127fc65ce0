/*
 * Opens the toasts, messages and wizard of the extension service in a browser page and checks what
 * the user would see there. Own toasts are opened through `open`, which records them so that the
 * clean-up after each test can close them. The page is prepared before each test and left after
 * it. As toasts take time to appear, move and fade, checks of the page that depend on this poll
 * with `vi.waitFor`.
 */
import { showToast } from '@ovd/ui';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { defineComponent, h } from 'vue';
import { hostPage } from '../../contract/host-page';
import { extUi } from '../ext-ui';
import { find, findAll, preparePage, texts } from '../page-for-test';
import type { StackToast } from '../toast/stack-toast';
import { type ExtToastOptions, ExtUiService } from './ext-ui-service';

let leavePage: () => void;
const opened: StackToast[] = [];
/**
 * Duration 0 keeps a toast until it is closed, so no timer ends it in the middle of a test. A test
 * can override this through `options`.
 */
const open = (options: ExtToastOptions) => {
  const toast = extUi.showToast({ duration: 0, ...options });
  opened.push(toast);
  return toast;
};

beforeEach(() => {
  leavePage = preparePage({
    named: '<b>{name}</b> is busy',
    progress: '{percent} %',
  });
});
afterEach(async () => {
  // `splice(0)` empties the list while handing out its toasts, so the next test starts with an
  // empty one.
  for (const toast of opened.splice(0)) toast.close();
  extUi.cleanKeepAliveMessage();
  // A toast that is still fading could otherwise be counted or take up room in the next test.
  await vi.waitFor(() => expect(findAll('.qz-toast')).toEqual([]));
  leavePage();
});

test('own toasts stand one below the other, move up when one leaves, and have the kit’s below them', async () => {
  const boxes = () => findAll('.qz-toast').map((toast) => toast.getBoundingClientRect());
  const first = open({ msg: 'one', uniqueId: 'same' });
  // A shared `uniqueId` does not merge own toasts, unlike those of the kit.
  open({ msg: 'two', uniqueId: 'same' });
  extUi.showOvdToast({ message: 'of the kit' });
  // The first toast starts 72 px from the top, the second 8 px below it, and the kit's toast 8 px
  // below the second.
  await vi.waitFor(() => expect(boxes()[1]!.top - boxes()[0]!.bottom).toBeCloseTo(8, 0));
  expect(boxes()[0]!.top).toBeCloseTo(72, 0);
  expect(find('.ovd-toast').getBoundingClientRect().top).toBeCloseTo(boxes()[1]!.bottom + 8, 0);

  first.close();
  await vi.waitFor(() => expect(boxes().map(({ top }) => Math.round(top))).toEqual([72]));
  expect(texts('.qz-toast-text')).toEqual(['two']);
});

test('the page takes taps again when the last toast that forbids them has gone', async () => {
  const isLocked = () => document.body.classList.contains('qz-toast--unclickable');
  const [first, second] = [open({ msg: 'a', forbidClick: true }), open({ msg: 'b', forbidClick: true })];
  expect(isLocked()).toBe(true);
  first.close();
  await vi.waitFor(() => expect(findAll('.qz-toast')).toHaveLength(1));
  expect(isLocked()).toBe(true);
  second.close();
  await vi.waitFor(() => expect(isLocked()).toBe(false));
});

// Each row gives the callback that is expected to run, the options that produce the button, and
// the selector of that button.
test.each<[string, ExtToastOptions, string]>([
  ['confirm', { scene: 1 }, '.btn-confirm'],
  ['close', { scene: 1 }, '.btn-close'],
  ['confirm', { scene: 2 }, '.btn-refresh'],
  ['close', { closeable: true }, '.close'],
  ['open', { type: 'html', linkTips: 'more' }, '.qz-toast-text-link'],
])('"%s" of a toast with %o ends it', async (name, options, button) => {
  const callbacks = { openCb: vi.fn(), closeCb: vi.fn(), confirmCb: vi.fn() };
  const toast = open({ msg: 'Go on?', ...options, ...callbacks });
  find(button).click();
  // Read without polling, as the state has to change with the click itself, not when the toast has
  // faded.
  expect(toast.getShow).toBe(false);
  // Collecting the callbacks that ran also proves that no other one did: a click on confirm must
  // not report a close as well.
  const called = Object.entries(callbacks).filter(([, callback]) => callback.mock.calls.length > 0);
  expect(called.map(([key]) => key)).toEqual([`${name}Cb`]);
});

test('a tap puts away a toast that lies over the page, unless it stays until it is closed', () => {
  // With 20 s and 0 neither toast ends by itself during the test, so a difference can only come
  // from the tap.
  const [short, lasting] = [open({ msg: 'working', duration: 20_000 }), open({ msg: 'lasting' })];
  for (const toast of findAll('.qz-toast')) toast.click();
  expect([short.getShow, lasting.getShow]).toEqual([false, true]);
});

test('markup of the catalogue stays markup, that of an argument becomes text', async () => {
  // The bold element comes from the catalogue and must be a real one. The image tag in `name` must
  // appear inside it as literal text.
  extUi.showMessage({ key: 'busy', contentI18nKey: 'named', contentI18nArgs: { name: '<img src=x>' } });
  await vi.waitFor(() => expect(texts('.ovd-toast b')).toEqual(['<img src=x>']));
});

test('a kit toast opens once for its id, and again after it or the host’s own has closed', async () => {
  const hostToast = showToast({ message: 'host', uniqueId: 'net' });
  // The host's toast still holds the id `net`, so this call opens nothing. The service must not
  // remember the result, or the next call would return a toast that was never opened.
  extUi.showOvdToast({ message: 'lost', uniqueId: 'net' });
  hostToast.close();
  // On a slow computer, the former toasts may fade for longer than a toast is usually open.
  const toast = extUi.showOvdToast({ message: 'gone', uniqueId: 'net', duration: 0 });
  expect(extUi.showOvdToast({ message: 'again', uniqueId: 'net' })).toBe(toast);
  await vi.waitFor(() => expect(texts('.ovd-toast')).toEqual(['gone']));
  toast.close();
  // Nothing waits between closing and opening, so the id must be free as soon as `close` returns.
  extUi.showOvdToast({ message: 'back', uniqueId: 'net', duration: 0 });
  await vi.waitFor(() => expect(texts('.ovd-toast')).toEqual(['back']));
});

test('a progress is one toast, and gone when its key is closed or a result takes its place', async () => {
  const show = (percent: number) =>
    extUi.showGlobalMessage({
      key: 'photo',
      contentI18nKey: 'progress',
      contentI18nArgs: { percent },
      options: { duration: 0 },
    });
  show(10);
  show(60);
  await vi.waitFor(() => expect(texts('.ovd-toast')).toEqual(['60 %']));
  extUi.destroyMessage({ key: 'photo' });
  await vi.waitFor(() => expect(texts('.ovd-toast')).toEqual([]));
  show(90);
  // `done` is not among the prepared texts and so appears as the key itself.
  extUi.showGlobalMessage({ key: 'photo', contentI18nKey: 'done', options: { duration: 0 } });
  await vi.waitFor(() => expect(texts('.ovd-toast')).toEqual(['done']));
});

test('on the pad a tip stays until its user closes it, which also forgets it', async () => {
  extUi.showKeepAliveMessage({ content: 'first', duration: 20 });
  extUi.showKeepAliveMessage({ content: 'second', duration: 20, teleport: '#processTab' });
  // The second tip has replaced the first, and showing the last one again must not add another
  // toast.
  extUi.showlastKeepAliveMessageIfExist();
  await vi.waitFor(() => expect(texts('.qz-toast-text')).toEqual(['second']));
  // Waits three times the tip's duration of 20 ms, to show that it does not end the tip here.
  await new Promise((resolve) => setTimeout(resolve, 60));
  find('.qz-toast .close').click();
  await vi.waitFor(() => expect(findAll('.qz-toast')).toEqual([]));
  extUi.showlastKeepAliveMessageIfExist();
  expect(findAll('.qz-toast')).toEqual([]);
});

test('on the phone a tip closes by itself, and its link opens in the app', async () => {
  const openWebInApp = vi.fn(async () => undefined);
  // The flag and the native API make the page act as the phone's app. The `finally` clears both,
  // so that later tests do not run as on the phone.
  Object.assign(hostPage, { __APP_BUILD__: true, QoApi: { openNative: { openWebInApp } } });
  try {
    const tip = { content: 'tip', link: 'https://help.test', linkText: 'more' };
    extUi.showKeepAliveMessage(tip);
    find('.qz-toast-text-link').click();
    expect(openWebInApp).toHaveBeenCalledExactlyOnceWith('https://help.test');
    extUi.showKeepAliveMessage({ ...tip, duration: 20 });
    await vi.waitFor(() => expect(findAll('.qz-toast')).toEqual([]));
  } finally {
    Object.assign(hostPage, { __APP_BUILD__: undefined, QoApi: undefined });
  }
});

test('an extension has one firmware wizard at a time', async () => {
  // A button that emits `close` when clicked is all that the service needs of a wizard.
  const FirmwareUpdateWizard = defineComponent({
    emits: ['close'],
    setup:
      (_, { emit }) =>
      () =>
        h('button', { class: 'wizard', onClick: () => emit('close') }),
  });
  const ui = new ExtUiService({ FirmwareUpdateWizard });
  // The service itself uses only `firmware` of the extension, so an empty object there is enough.
  const ext = { firmware: {} } as never;
  ui.showNewFirmwareDialog(ext);
  ui.showNewFirmwareDialog(ext);
  expect(findAll('.wizard')).toHaveLength(1);
  find('.wizard').click();
  await vi.waitFor(() => expect(findAll('.wizard')).toHaveLength(0));
  ui.showNewFirmwareDialog(ext);
  expect(findAll('.wizard')).toHaveLength(1);
  // Closes the last wizard here, because the clean-up after each test only deals with toasts and
  // tips.
  find('.wizard').click();
});
