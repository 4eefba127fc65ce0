/*
 * Checks dialogs, popups, toasts and notification cards in a real browser, where focus, layout and
 * transitions behave as they do for a user. Each test starts with a small page of a button and a
 * field. Dialogs are opened by function calls and looked up in the document, as they don't belong
 * to that page. Several tests hold the tap clock, to separate a tap on a layer that has just
 * appeared from one made after it could be read.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page as browserPage } from 'vitest/browser';
import { type Component, h, KeepAlive, nextTick, ref } from 'vue';
import Select from '../choice/select/Select.vue';
import Popover from '../floating/popover/Popover.vue';
import { holdTapClock, touch } from '../foundation/tap-clock-for-test';
import Input from '../input/input/Input.vue';
import NumberKeyboard from '../input/number-keyboard/NumberKeyboard.vue';
import { mountForTest } from '../mount-for-test';
import type { DialogAction, DialogOptions } from './dialog/dialog-props';
import { showConfirmDialog, showDialog } from './dialog/show-dialog';
import { openNotification } from './notification/notification-host';
import Popup from './popup/Popup.vue';
import { showToast } from './toast/show-toast';

let page: ReturnType<typeof mountForTest>;
beforeEach(() => {
  page = mountForTest({ render: () => [h('button', { id: 'opener' }, 'open'), h(Input, { label: 'Name' })] });
});
// Waits until the last dialog has left the document, since dialog() would otherwise find it in the
// next test.
afterEach(async () => {
  page.unmount();
  await vi.waitFor(() => expect(document.querySelector('.ovd-dialog')).toBeNull());
});

const dialog = () => document.querySelector<HTMLElement>('.ovd-dialog')!;
/** Vue ignores a click in the same millisecond in which the button was created. */
function button(action: string): HTMLButtonElement {
  const madeAt = Date.now();
  // Spins instead of awaiting, so that callers can click and check within the same turn.
  while (Date.now() === madeAt);
  return dialog().querySelector<HTMLButtonElement>(`.ovd-dialog__${action}`)!;
}
const press = (key: string, target: Element) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));

/** Whether the dialog's promise was resolved or rejected, and with what. */
function outcome(promise: Promise<DialogAction>) {
  return promise.then(
    (action) => `yes: ${action}`,
    (reason) => `no: ${reason}`,
  );
}

// Escape counts as the cancel button when there is one, while the overlay and going back give
// "close". Escape also works without an overlay.
test.each<[string, DialogOptions, () => void]>([
  ['yes: confirm', {}, () => button('confirm').click()],
  ['no: cancel', {}, () => button('cancel').click()],
  ['no: additional', { showAdditionalButton: true }, () => button('additional').click()],
  [
    'no: close',
    { closeOnClickOverlay: true },
    () => document.querySelector<HTMLElement>('.ovd-overlay')!.click(),
  ],
  ['no: close', {}, () => window.dispatchEvent(new Event('popstate'))],
  ['no: cancel', { closeOnClickOverlay: true }, () => press('Escape', dialog())],
  ['no: cancel', { overlay: false }, () => press('Escape', dialog())],
])('a dialog ends with "%s"', async (expected, options, act) => {
  const ended = outcome(showConfirmDialog({ title: 'Stop?', ...options }));
  act();
  expect(await ended).toBe(expected);
});

test('a dialog whose question is no longer needed closes', async () => {
  const over = new AbortController();
  const ended = outcome(showDialog({ title: 'Stop?', signal: over.signal }));
  // Aborting hides the dialog from outside. No action is involved, so the promise rejects with
  // "close".
  over.abort();
  expect(await ended).toBe('no: close');
});

// A new dialog ignores a tap on confirm but accepts one on cancel. The class `ovd-cancel-acts`
// makes cancel wait as well, and `ovd-at-once` lets confirm act immediately.
test.each<[string, DialogOptions, string]>([
  ['confirm', {}, 'no: close'],
  ['cancel', { className: 'ovd-cancel-acts' }, 'no: close'],
  ['cancel', {}, 'no: cancel'],
  ['confirm', { className: 'ovd-at-once' }, 'yes: confirm'],
])(
  'a tap on "%s" of a dialog with %o that is too new to have been read gives: %s',
  async (action, options, expected) => {
    holdTapClock();
    const over = new AbortController();
    const asked = { title: 'Stop?', showCancelButton: true, signal: over.signal, ...options };
    const ended = outcome(showDialog(asked));
    await vi.waitUntil(() => dialog() !== null);
    touch(button(action));
    // Ends the dialog if the tap was ignored. If the tap counted, the promise has its result
    // already, and a promise settles only once.
    over.abort();
    expect(await ended).toBe(expected);
  },
);

test('Enter confirms a dialog, but not before it can have been read', async () => {
  const clock = holdTapClock();
  const onEnd = vi.fn();
  const ended = outcome(showConfirmDialog({ title: 'Remove the machine?' })).then(onEnd);
  // This Enter comes while the dialog is still too new, so it must have no effect. The same key
  // after clock.read() confirms.
  press('Enter', dialog());
  await clock.read();
  expect(onEnd).not.toHaveBeenCalled();
  press('Enter', dialog());
  await ended;
  expect(onEnd).toHaveBeenCalledWith('yes: confirm');
});

// The second case is a double click with a mouse, where the browser counts the clicks in `detail`.
test.each([{}, { pointerType: 'mouse', detail: 2 }])(
  'the second tap of two on what opens a popup does not close it, a later one does: %o',
  async (click) => {
    const clock = holdTapClock();
    const onShow = vi.fn();
    const popup = mountForTest(Popup, { show: true, 'onUpdate:show': onShow });
    onTestFinished(popup.unmount);
    // The overlay covers the place of the first tap, so the second one lands on it.
    const tapBeside = () => touch(popup.find('.ovd-overlay')!, click);
    tapBeside();
    expect(onShow).not.toHaveBeenCalled();
    await clock.read();
    tapBeside();
    expect(onShow).toHaveBeenCalledExactlyOnceWith(false);
  },
);

test('a dialog ignores Enter and Escape in a field, and for a button that is missing or disabled', async () => {
  const onEnd = vi.fn();
  const ended = outcome(
    showDialog({
      // The field gives Escape a target inside of the dialog. There the key belongs to the field
      // and must not cancel.
      message: () => h('input'),
      confirmButtonDisabled: true,
      showCancelButton: true,
      closeOnClickOverlay: true,
    }),
  ).then(onEnd);
  press('Escape', dialog().querySelector('input')!);
  press('Enter', dialog());
  // A timeout runs after all waiting promise callbacks, so a wrongly ended dialog would have
  // called onEnd by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(onEnd).not.toHaveBeenCalled();
  button('cancel').click();
  await ended;
});

test('while beforeClose decides the button is busy; a refusal keeps the dialog open', async () => {
  // Each call of beforeClose puts its own resolver here, so `answer` replies to the latest
  // question.
  let answer = (_allowed: boolean) => {};
  const beforeClose = vi.fn(
    () =>
      new Promise<boolean>((resolve) => {
        answer = resolve;
      }),
  );
  const ended = outcome(showDialog({ title: 'Save', beforeClose }));
  button('confirm').click();
  await vi.waitFor(() => expect(button('confirm').ariaBusy).toBe('true'));
  // The second click falls into the waiting time and must not ask beforeClose again.
  button('confirm').click();
  expect(beforeClose).toHaveBeenCalledExactlyOnceWith('confirm');

  answer(false);
  await vi.waitFor(() => expect(button('confirm').ariaBusy).toBeNull());
  button('confirm').click();
  // This works only because the click has called beforeClose at once. Otherwise `answer` would
  // still be the resolver that was used for the refusal.
  answer(true);
  expect(await ended).toBe('yes: confirm');
});

test('the dialog is named by its title, takes the focus and gives it back', async () => {
  const opener = page.find('#opener')!;
  // The dialog can only give the focus back to an element that had it before.
  opener.focus();
  const ended = outcome(showDialog({ title: 'Lid open' }));
  // The focus goes to the dialog itself and not to its first button.
  await vi.waitFor(() => expect(document.activeElement).toBe(dialog()));
  expect(dialog().getAttribute('role')).toBe('dialog');
  expect(document.getElementById(dialog().getAttribute('aria-labelledby')!)!.textContent).toBe('Lid open');

  button('confirm').click();
  await ended;
  // The focus may return later than the promise settles, hence the wait.
  await vi.waitFor(() => expect(document.activeElement).toBe(opener));
});

test('a popup is named by its heading, as it is each time it opens', async () => {
  const show = ref(true);
  const title = ref('Focus');
  const popup = mountForTest({
    render: () => h(Popup, { show: show.value }, () => h('h2', title.value)),
  });
  onTestFinished(popup.unmount);
  const name = () => popup.find('[role=dialog]')!.ariaLabel;
  await vi.waitFor(() => expect(name()).toBe('Focus'));
  show.value = false;
  await nextTick();
  // The heading changes while the popup is closed. A name that was read only at the first opening
  // would still be "Focus".
  title.value = 'Lights';
  show.value = true;
  await vi.waitFor(() => expect(name()).toBe('Lights'));
});

test('the focus returns past a popup that has closed meanwhile', async () => {
  const opener = page.find('#opener')!;
  opener.focus();
  const shows = [ref(true), ref(false)];
  const popups = shows.map((show) =>
    mountForTest({ render: () => h(Popup, { show: show.value }, () => h('button', 'next')) }),
  );
  onTestFinished(() => {
    for (const popup of popups) popup.unmount();
  });
  const hasFocus = (index: number) =>
    vi.waitFor(() => expect(document.activeElement).toBe(popups[index]!.find('[role=dialog]')));
  await hasFocus(0);
  // The second popup now opens from a button in the first one, so that button is where the focus
  // would normally return.
  popups[0]!.find('button')!.focus();
  shows[1]!.value = true;
  await hasFocus(1);
  // Both close together, so the button in the first popup is no place for the focus any more. It
  // has to go back to the opener outside.
  for (const show of shows) show.value = false;
  await vi.waitFor(() => expect(document.activeElement).toBe(opener));
});

test('the focus stays in a popup whose pressed button gives way to the next step', async () => {
  const step = ref(1);
  // The changing key makes Vue replace the button instead of updating it. The focused element thus
  // disappears, and the browser alone would leave the focus on the body.
  const next = () => h('button', { key: step.value, onClick: () => step.value++ }, `step ${step.value}`);
  const popup = mountForTest({ render: () => h(Popup, { show: true }, next) });
  onTestFinished(popup.unmount);
  const hasFocus = () => vi.waitFor(() => expect(document.activeElement).toBe(popup.find('[role=dialog]')));
  await hasFocus();
  const button = popup.find('button')!;
  button.focus();
  button.click();
  await hasFocus();
});

test('Escape closes an open menu first, then the popup around it', async () => {
  const update = vi.fn();
  const popup = mountForTest(Popup, { show: true, 'onUpdate:show': update }, () => h(Select));
  const trigger = popup.find('[role=combobox]')!;
  trigger.click();
  // The menu is open and takes this Escape for itself. Only the next one reaches the popup.
  press('Escape', trigger);
  expect(update).not.toHaveBeenCalled();
  press('Escape', trigger);
  expect(update).toHaveBeenCalledExactlyOnceWith(false);
  popup.unmount();
});

// The popover lies in the popup but has a closing of its own, which must not count as a second
// closing of the popup.
test.each([false, true])('a popup closes once, together with what is open in it', async (destroyOnClose) => {
  const show = ref(true);
  const closed = vi.fn();
  const popup = mountForTest({
    render: () =>
      h(Popup, { show: show.value, destroyOnClose, onClosed: closed }, () =>
        h(Popover, null, { reference: () => h('button', { id: 'more' }), default: () => 'Europe' }),
      ),
  });
  popup.find('#more')!.click();
  const box = await vi.waitUntil(() => document.querySelector<HTMLElement>('.ovd-popover'));
  await vi.waitFor(() => expect(box.checkVisibility()).toBe(true));
  show.value = false;
  await vi.waitFor(() => expect([closed.mock.calls.length, box.checkVisibility()]).toEqual([1, false]));
  // Leaves time for a second `closed` event, which would come after the first check has already
  // passed.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(closed).toHaveBeenCalledOnce();
  popup.unmount();
});

test('a popup that is closing takes no taps, and lets none through to the page', async () => {
  const show = ref(true);
  const popup = mountForTest({
    // The duration keeps the popup visible long enough to be tapped while it closes.
    render: () => h(Popup, { show: show.value, duration: 10 }, () => h('button', { id: 'start' }, 'Start')),
  });
  const { left, top, width, height } = popup.find('#start')!.getBoundingClientRect();
  // elementFromPoint skips elements without pointer events, so it finds what a real tap would hit.
  const tapped = () => document.elementFromPoint(left + width / 2, top + height / 2)!;
  expect(tapped().id).toBe('start');
  show.value = false;
  await nextTick();
  expect(popup.find('#start')!.checkVisibility()).toBe(true);
  // The button can still be seen, but the tap lands on the overlay and not on the page behind it.
  expect(tapped().className).toContain('ovd-overlay');
  popup.unmount();
});

// The inner popup is a child of the outer one, so the key event could reach both. Only the inner
// one may ask to close.
test('Escape closes the upper of two popups only', () => {
  const [inner, outer] = [vi.fn(), vi.fn()];
  const popup = mountForTest(Popup, { show: true, 'onUpdate:show': outer }, () =>
    h(Popup, { show: true, 'onUpdate:show': inner }, () => h('input')),
  );
  press('Escape', popup.find('input')!);
  expect([inner.mock.calls, outer.mock.calls]).toEqual([[[false]], []]);
  popup.unmount();
});

test('the keyboard in a popup does not cover the field it types into', () => {
  const popup = mountForTest(Popup, { show: true, position: 'bottom' }, () => [
    h('input'),
    h(NumberKeyboard, { show: true }),
  ]);
  const field = popup.find('input')!.getBoundingClientRect();
  // The keyboard lies at the bottom as well, so the popup has to leave room for it below the
  // field.
  expect(field.bottom).toBeLessThanOrEqual(popup.find('.ovd-number-keyboard')!.getBoundingClientRect().top);
  popup.unmount();
});

test('an open popup goes and comes back with its page', async () => {
  const page = ref('first');
  const pages: Record<string, Component> = {
    first: { render: () => h('div', h(Popup, { show: true, teleport: 'body' })) },
    second: { render: () => h('div') },
  };
  // KeepAlive keeps the first page alive while the second is shown. The popup was moved to the
  // body, so it doesn't vanish with its page by itself.
  const app = mountForTest({ render: () => h(KeepAlive, () => h(pages[page.value]!)) });
  const popup = await vi.waitUntil(() => document.querySelector<HTMLElement>('.ovd-popup'));
  const isLocked = () => document.body.classList.contains('ovd-overflow-hidden');
  for (const [name, shown] of [
    ['second', false],
    ['first', true],
  ] as const) {
    page.value = name;
    // The scroll lock of the body has to go and come back together with the popup.
    await vi.waitFor(() => expect([popup.checkVisibility(), isLocked()]).toEqual([shown, shown]));
  }
  app.unmount();
});

test('the page takes no taps until the last toast that forbids them has closed', () => {
  const isLocked = () => document.body.classList.contains('ovd-toast--unclickable');
  const first = showToast({ icon: 'loading', forbidClick: true, duration: 0 });
  const second = showToast({ icon: 'loading', forbidClick: true, duration: 0 });
  first.close();
  // Closing the same toast twice must release its lock only once, as the second toast still needs
  // it.
  first.close();
  expect(isLocked()).toBe(true);
  second.close();
  expect(isLocked()).toBe(false);
});

test('a tap puts away a toast that lies over the page, unless its owner has to close it', async () => {
  const onClose = vi.fn();
  showToast({ message: 'refused', duration: 20_000, onClose });
  showToast({ message: 'short', duration: undefined, onClose });
  // With the duration 0 a toast has no end of its own, so a tap leaves it and only close() removes
  // it.
  const loading = showToast({ icon: 'loading', duration: 0, onClose });
  await nextTick();
  for (const toast of document.querySelectorAll<HTMLElement>('.ovd-toast')) toast.click();
  // The tap has closed the two toasts that have a duration, while the loading toast is still open.
  expect(onClose).toHaveBeenCalledTimes(2);
  loading.close();
  await vi.waitFor(() => expect(document.querySelector('.ovd-toast')).toBeNull());
});

test('long labels stay inside of their buttons and toasts', async () => {
  // A single word wider than a button can't wrap at a space, so it has to be broken inside.
  const long = 'Donaudampfschifffahrtsgesellschaftskapitaen '.repeat(3);
  const toast = showToast(long);
  const ended = outcome(
    showConfirmDialog({ title: 'Stop?', confirmButtonText: long, buttonDirection: 'horizontal' }),
  );
  const boxes = await vi.waitUntil(() => {
    const found = [button('confirm'), document.querySelector('.ovd-toast')];
    // Gives false until both boxes exist, which makes waitUntil try again.
    return found.every(Boolean) && (found as HTMLElement[]);
  });
  for (const box of boxes) {
    // Content larger than its box makes the scroll size exceed the client size, so 0 means that
    // nothing sticks out.
    expect([box.scrollWidth - box.clientWidth, box.scrollHeight - box.clientHeight]).toEqual([0, 0]);
  }
  toast.close();
  button('cancel').click();
  await ended;
});

test('markup in a toast is markup only when asked for', async () => {
  const toasts = [showToast('<b>1</b>'), showToast({ message: '<b>2</b>', renderType: 'html' })];
  await vi.waitFor(() => expect(document.querySelectorAll('.ovd-toast__text')).toHaveLength(2));
  const texts = [...document.querySelectorAll('.ovd-toast__text')].map((element) => element.textContent);
  // The first toast shows its tags as text. In the second they were parsed, so only the 2 is left
  // in the text content.
  expect(texts).toEqual(['<b>1</b>', '2']);
  for (const toast of toasts) toast.close();
});

test('a new card slides in from above', async () => {
  const moves: string[] = [];
  const note = (event: TransitionEvent) => moves.push(event.propertyName);
  // `transitionrun` bubbles up to the document and is sent as soon as a transition is created, so
  // the listener must be there before the card opens.
  document.addEventListener('transitionrun', note);
  const { close } = openNotification({ content: 'gap open' });
  await vi.waitFor(() => expect(moves).toContain('top'));
  document.removeEventListener('transitionrun', note);
  close();
});

// The limit lies between the two cases: 5 px still count as a tap that trembles, 6 px as a swipe.
test.each([
  [6, true],
  [5, false],
])('a card dragged up by %i px closes: %s', async (distance, closes) => {
  const onClose = vi.fn();
  const { close } = openNotification({ content: 'gap open', onClose });
  const card = await vi.waitUntil(() => document.querySelector('.ovd-notification__touch'));
  const touch = (type: string, clientY: number) =>
    card.dispatchEvent(
      new TouchEvent(type, {
        bubbles: true,
        touches: [new Touch({ identifier: 1, target: card, clientX: 0, clientY })],
      }),
    );
  // The card has been found by now, so from here the time moves only by hand. The 350 ms let a
  // closing card finish.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  touch('touchstart', 100);
  touch('touchmove', 100 - distance);
  touch('touchend', 100 - distance);
  vi.advanceTimersByTime(350);
  expect(onClose).toHaveBeenCalledTimes(closes ? 1 : 0);
  // In the second case the card is still open and is closed here. In the first this call must do
  // no harm.
  close();
  // The shared host element has to leave the document together with its last card.
  expect(document.getElementById('ovd-notification-host')).toBeNull();
});

// Both cases leave little height for the text, either through a low window or through large
// letters.
test.each([
  ['in a low window', 320, 280, '16px'],
  ['on a tablet that is held sideways', 1280, 720, '34px'],
])('%s a question is read by scrolling, with its answers in sight', async (_, width, height, fontSize) => {
  await browserPage.viewport(width, height);
  document.documentElement.style.fontSize = fontSize;
  // The window and the letter size belong to the whole page, so they are put back even if the test
  // fails.
  onTestFinished(async () => {
    document.documentElement.style.fontSize = '';
    await browserPage.viewport(414, 896);
  });
  const words = 'as long as in large letters '.repeat(10);
  const ended = outcome(showConfirmDialog({ title: words, message: words, confirmButtonText: words }));
  const { top, bottom } = dialog().getBoundingClientRect();
  // The cancel button has to be visible before anything is scrolled.
  expect(button('cancel').getBoundingClientRect().bottom).toBeLessThanOrEqual(bottom);
  dialog().scrollTop = dialog().scrollHeight;
  const message = dialog().querySelector('.ovd-dialog__message')!.getBoundingClientRect();
  const answers = dialog().querySelector('.ovd-dialog__footer')!.getBoundingClientRect();
  // At the end of the scrolling the message stops above the buttons. The pixel allows for
  // rounding.
  expect(message.bottom).toBeLessThanOrEqual(answers.top + 1);
  // More than 30 px of the message area must remain below the dialog's top, so that the buttons
  // don't take up all the room.
  expect(message.bottom).toBeGreaterThan(top + 30);
  button('cancel').click();
  await ended;
});
