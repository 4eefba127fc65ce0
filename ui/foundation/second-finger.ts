import { isByFinger, pressTimes } from './late-taps';
import { PINCH_MS } from './pinch';
import { watchRollingPage } from './rolling-page';

/** The keys of the number keyboard handle touches themselves. */
const BUTTONS = 'button:enabled:not(.ovd-key), [role="button"]';
/** A touch that lasts longer or moves farther is no tap. */
const TAP_MS = 700;
const TAP_DISTANCE = 10;
/** From this time on, phones may take a touch for a long press. */
const HELD_MS = 400;
/** A longer touch comes from the hand that holds the phone. */
const LONGEST_MS = 5000;

interface Press {
  start: TouchEvent;
  identifier: number;
  isSecond: boolean;
  at: number;
  x: number;
  y: number;
  button: Element;
  words: string;
}

const wordsOf = (button: Element) => `${button.ariaLabel} ${button.textContent}`;

/**
 * Browsers send no click for a tap while another finger or the ball of the thumb touches the screen, and on Android none for
 * a long press. A user who holds the phone like that, or presses hard, could not stop a machine. So this sends the missing
 * clicks to the buttons of the page.
 */
export function clickForSecondFinger(): void {
  let touchedSince = 0;
  let press: Press | undefined;
  let isClicked = false;
  const page = watchRollingPage();

  // Uses touch events, as there are no pointer events for a tap beside a thumb that has scrolled the page.
  function begin(event: TouchEvent): void {
    const { touches, changedTouches, timeStamp: at } = event;
    isClicked = false;
    if (touches.length === changedTouches.length) touchedSince = at;
    const { identifier, target, clientX: x, clientY: y } = changedTouches[0]!;
    const isSecond = at - touchedSince >= PINCH_MS;
    const button = (target as Element).closest(BUTTONS);
    const isPress = isSecond || (touches.length === 1 && !page.isStoppedBy(event));
    press =
      isPress && button
        ? { start: event, identifier, isSecond, at, x, y, button, words: wordsOf(button) }
        : undefined;
  }

  const fingerIn = ({ changedTouches }: TouchEvent) =>
    [...changedTouches].find(({ identifier }) => identifier === press?.identifier);

  /** Once the finger has moved, it is no tap any more, even if it returns: it has scrolled or pulled the page. */
  function move(event: TouchEvent): void {
    const finger = fingerIn(event);
    if (!press || !finger) return;
    const distance = Math.hypot(finger.clientX - press.x, finger.clientY - press.y);
    if (distance > TAP_DISTANCE) press = undefined;
  }

  function isMeant({ start, isSecond, at, button, words }: Press, now: number): boolean {
    // The touch is used in another way, such as by a list that is sorted with long presses.
    if (start.defaultPrevented) return false;
    const duration = now - at;
    if (isSecond) return duration <= TAP_MS;
    // In a row that only acts like a button, a long press selects the text.
    if (!(button instanceof HTMLButtonElement)) return false;
    // While the finger rests, the text of the button may have changed, for example from "cancel" to "start".
    return duration >= HELD_MS && duration <= LONGEST_MS && wordsOf(button) === words;
  }

  function end(event: TouchEvent): void {
    const finger = fingerIn(event);
    if (!press || !finger || !isMeant(press, event.timeStamp)) return;
    const { clientX, clientY } = finger;
    // Something may cover the button by now, or it may be disabled.
    const touched = document.elementFromPoint(clientX, clientY);
    if (touched?.closest(BUTTONS) !== press.button) return;
    const tap = { detail: 1, pointerType: 'touch', bubbles: true, cancelable: true, composed: true };
    const click = new PointerEvent('click', { ...tap, clientX, clientY });
    pressTimes.set(click, press.at);
    touched.dispatchEvent(click);
    isClicked = true;
  }

  /** For browsers that do send a click for such a tap: it must not count twice. */
  function dropSecondClick(event: MouseEvent): void {
    if (!isClicked || !event.isTrusted || !isByFinger(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  const early = { capture: true, passive: true };
  addEventListener('scroll', page.onScroll, early);
  // A mouse begins no touch, and in WebKit its clicks look like those of a finger.
  addEventListener(
    'pointerdown',
    () => {
      isClicked = false;
    },
    early,
  );
  addEventListener('touchstart', begin, early);
  addEventListener('touchmove', move, early);
  addEventListener('touchend', end, early);
  addEventListener('click', dropSecondClick, true);
}
