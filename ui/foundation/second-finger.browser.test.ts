/*
 * Real touches go through the browser's debugging protocol to a button in the corner of the page,
 * and the tests count the clicks that arrive. The first group taps with a second finger beside a
 * resting thumb, the second holds one finger down for a long press. The rest cover a mouse after
 * such a press and a key that handles touches itself. All share the listeners that are registered
 * once at the start, so a flag left by one touch could affect the next.
 */
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { sleep } from '@/common/timing';
import Key from '../input/number-keyboard/Key.vue';
import { mountForTest } from '../mount-for-test';
import { clickForSecondFinger } from './second-finger';

// In the app, dialogs also use another copy of this module.
const copy = './late-taps.ts?copy';
/**
 * The query gives the module a URL of its own, so it is evaluated again and has its own module
 * variables, apart from those that second-finger.ts imports.
 */
const { holdUnreadTaps }: typeof import('./late-taps') = await import(/* @vite-ignore */ copy);

beforeAll(() => {
  // The listeners stay on the window for the whole run. A second call would add a second set, and
  // each missing click would be sent twice.
  clickForSecondFinger();
  // Otherwise two fingers would zoom the page, and later touches would miss their button.
  document.documentElement.style.touchAction = 'pan-x pan-y';
});

const thumb = (y = 300) => ({ id: 1, x: 200, y });
/**
 * By default the finger hits the middle of the button, while the thumb at 200/300 is beside it. At
 * x = 80 the finger is still on the button but has moved 30 pixels, more than TAP_DISTANCE, so
 * only the movement can rule out a tap.
 */
const finger = (x = 50) => ({ id: 2, x, y: 50 });

/** Sends real touches, so that the browser decides whether they are taps. */
async function touch(type: string, ...fingers: { id: number; x: number; y: number }[]) {
  const page = window.frameElement!.getBoundingClientRect();
  // The test runs in a frame that may be shown scaled, but the protocol counts from the outer
  // page. A frame at x = 100 that shows 800 pixels in a width of 400 has the scale 0.5, so its x =
  // 50 becomes 125.
  const scale = page.width / innerWidth;
  const touchPoints = fingers.map(({ id, x, y }) => ({ id, x: page.x + x * scale, y: page.y + y * scale }));
  const session = cdp() as unknown as { send(method: string, params: object): Promise<void> };
  await session.send('Input.dispatchTouchEvent', { type, touchPoints });
}

const PLACE = 'position: fixed; inset: 0 auto auto 0; width: 100px; height: 100px';

function addButton(onTap: () => void): HTMLButtonElement {
  const button = document.createElement('button');
  button.style.cssText = PLACE;
  button.addEventListener('click', onTap);
  // A button that is added later lies over an earlier one, as both have the same fixed place.
  document.body.append(button);
  onTestFinished(() => button.remove());
  return button;
}

/** Longer than between the fingers of a pinch. */
async function restThumb() {
  await touch('touchStart', thumb());
  // From PINCH_MS on, here the same 300 ms, the next finger counts as a second one and not as part
  // of a pinch.
  await sleep(300);
}

// Each row has the expected clicks, what happens while the finger is down, and where it is lifted.
// Old and new buttons share one callback, so a click on the wrong one would count too.
test.each<[string, number, (button: HTMLElement, onTap: () => void) => unknown, x?: number]>([
  ['a tap', 1, () => {}],
  ['a finger that slides', 0, () => touch('touchMove', thumb(), finger(80)), 80],
  [
    'a finger that slides and comes back',
    0,
    async () => {
      await touch('touchMove', thumb(), finger(80));
      await touch('touchMove', thumb(), finger());
    },
  ],
  ['a tap on what something opens over', 0, (_, onTap) => addButton(onTap)],
  ['a tap on what gives way to another button', 0, (button, onTap) => button.replaceWith(addButton(onTap))],
])('beside a resting thumb, %s makes %i clicks', async (_, clicks, meanwhile, x) => {
  const onTap = vi.fn();
  const button = addButton(onTap);
  await restThumb();
  // The thumb moves first, since beside a thumb that has scrolled there are no pointer events to
  // rely on.
  await touch('touchMove', thumb(250));
  await touch('touchStart', thumb(250), finger());
  await meanwhile(button, onTap);
  await touch('touchEnd', finger(x));
  await touch('touchEnd');
  expect(onTap).toHaveBeenCalledTimes(clicks);
  // An ordinary tap afterwards must count exactly once. After a click that was sent, this needs
  // the flag for dropping the browser's own click to be reset.
  await touch('touchStart', finger());
  await touch('touchEnd');
  await vi.waitFor(() => expect(onTap).toHaveBeenCalledTimes(clicks + 1));
});

/** Like on a phone, where the browser sends no click after a long press. */
async function hold(ms: number) {
  const page = window.frameElement!.getBoundingClientRect();
  const session = cdp() as unknown as { send(method: string, params: object): Promise<void> };
  const send = (type: string) =>
    session.send('Input.emulateTouchFromMouseEvent', {
      ...{ type, button: 'left', clickCount: 1 },
      x: Math.round(page.x + 20),
      y: Math.round(page.y + 20),
    });
  await session.send('Emulation.setEmitTouchEventsForMouse', { enabled: true, configuration: 'mobile' });
  void send('mousePressed');
  // The time counts from sending the press. With 900 ms, the touch may arrive 500 ms late and
  // still reach HELD_MS.
  await sleep(ms);
  // Listens before the release is sent, so that it can't be missed. The page's own touchend
  // listener was registered earlier on the same window, so it has run by then.
  const released = new Promise((resolve) =>
    addEventListener('touchend', resolve, { capture: true, once: true }),
  );
  await send('mouseReleased');
  // If the emulation ends before the release has arrived, the release is lost.
  await Promise.race([released, sleep(1000)]);
  await session.send('Emulation.setEmitTouchEventsForMouse', { enabled: false });
}

/** Runs when the finger touches the button, which may be late on a slow computer. */
const whenTouched = (button: HTMLButtonElement, change: () => void) =>
  button.addEventListener('pointerdown', change, { once: true });
/** Runs after the press has noted what the button says. */
const meanwhile = (button: HTMLButtonElement, change: () => void) =>
  button.addEventListener('touchstart', change, { once: true });

test.each<[string, number, (button: HTMLButtonElement) => unknown]>([
  ['once', 1, () => {}],
  [
    'not at all where its text has changed meanwhile',
    0,
    (button) =>
      meanwhile(button, () => {
        // The window's capturing listener has already noted "Stop" when the button's own listener
        // runs, so the words differ at the end.
        button.textContent = 'Start';
      }),
  ],
  [
    'not at all where it was disabled meanwhile',
    0,
    (button) =>
      meanwhile(button, () => {
        // The selector asks for enabled buttons, so the button is no longer found under the
        // finger.
        button.disabled = true;
      }),
  ],
  [
    'not at all where it is dragged',
    0,
    (button) => button.addEventListener('touchstart', (event) => event.preventDefault(), { passive: false }),
  ],
  [
    'not at all where it is too new to have been read',
    0,
    (button) => {
      let holdUnread = (_: MouseEvent) => false;
      whenTouched(button, () => {
        holdUnread = holdUnreadTaps(() => true);
      });
      // A capturing listener runs before the one that counts taps, although that one was added
      // first.
      button.addEventListener(
        'click',
        (event) => holdUnread(event) && event.stopImmediatePropagation(),
        true,
      );
    },
  ],
  [
    'not at all where the finger has stopped the rolling page',
    0,
    (button) => whenTouched(button, () => document.dispatchEvent(new Event('scroll'))),
  ],
])('a button that is held is clicked %s', async (_, clicks, prepare) => {
  const onTap = vi.fn();
  const button = addButton(onTap);
  button.textContent = 'Stop';
  document.dispatchEvent(new Event('scroll'));
  // Longer than SCROLL_PAUSE_MS, so this scroll event must not matter. Only the row that scrolls
  // again at the touch finds a rolling page.
  await sleep(200);
  prepare(button);
  await hold(900);
  // Leaves time for an unwanted click, as an expected count of 0 would otherwise be met at once.
  await sleep(100);
  await vi.waitFor(() => expect(onTap).toHaveBeenCalledTimes(clicks));
});

test('after a long press, a mouse can click in browsers that don’t tell its clicks from taps', async () => {
  const onTap = vi.fn();
  const button = addButton(onTap);
  await hold(900);
  await vi.waitFor(() => expect(onTap).toHaveBeenCalledTimes(1));
  // From here on, a click of the mouse no longer says that it comes from a mouse. The pointerdown
  // before it has to clear the flag that the long press has set.
  vi.spyOn(PointerEvent.prototype, 'pointerType', 'get').mockReturnValue('');
  onTestFinished(() => void vi.restoreAllMocks());
  await userEvent.click(button);
  expect(onTap).toHaveBeenCalledTimes(2);
});

// BUTTONS leaves out these keys, so no extra click is sent to them.
test('a key that takes touches as such is pressed once', async () => {
  const onPress = vi.fn();
  const { find, unmount } = mountForTest(Key, { text: '1', onPress });
  onTestFinished(unmount);
  find('button')!.style.cssText = PLACE;
  await restThumb();
  await touch('touchStart', thumb(), finger());
  await touch('touchEnd', finger());
  await touch('touchEnd');
  expect(onPress).toHaveBeenCalledOnce();
});
