import { isByFinger, pressTimes } from './late-taps';
import { PINCH_MS } from './pinch';
import { watchRollingPage } from './rolling-page';

/** The keys of the number keyboard take touches as such. */
const BUTTONS = 'button:enabled:not(.ovd-key), [role="button"]';
/** Who stays longer or moves farther has not tapped. */
const TAP_MS = 700;
const TAP_DISTANCE = 10;
/** From then on phones may take it for a long press. */
const HELD_MS = 400;
/** What lies there for longer is a hand that holds the phone. */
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
 * While another finger or the ball of a thumb rests on the glass, browsers make no click of a tap, and those of Android
 * make none of a long press: "stop" would be dead for whoever holds the phone so, or presses it hard. From now on the
 * buttons of the page get theirs.
 */
export function clickForSecondFinger(): void {
  let touchedSince = 0;
  let press: Press | undefined;
  let isClicked = false;
  const page = watchRollingPage();

  // Pointers would say more, but there is none for a tap beside a thumb that has scrolled the page.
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

  /** Also one that comes back has scrolled or pulled the page. */
  function move(event: TouchEvent): void {
    const finger = fingerIn(event);
    if (!press || !finger) return;
    const distance = Math.hypot(finger.clientX - press.x, finger.clientY - press.y);
    if (distance > TAP_DISTANCE) press = undefined;
  }

  function isMeant({ start, isSecond, at, button, words }: Press, now: number): boolean {
    // A list that is sorted by long presses takes the touch as such.
    if (start.defaultPrevented) return false;
    const duration = now - at;
    if (isSecond) return duration <= TAP_MS;
    // In a row that only acts as a button, a long press selects the text.
    if (!(button instanceof HTMLButtonElement)) return false;
    // Under a finger that stays, "cancel" may have become "start".
    return duration >= HELD_MS && duration <= LONGEST_MS && wordsOf(button) === words;
  }

  function end(event: TouchEvent): void {
    const finger = fingerIn(event);
    if (!press || !finger || !isMeant(press, event.timeStamp)) return;
    const { clientX, clientY } = finger;
    // Something may have opened over the button meanwhile, or it may be disabled.
    const touched = document.elementFromPoint(clientX, clientY);
    if (touched?.closest(BUTTONS) !== press.button) return;
    const tap = { detail: 1, pointerType: 'touch', bubbles: true, cancelable: true, composed: true };
    const click = new PointerEvent('click', { ...tap, clientX, clientY });
    pressTimes.set(click, press.at);
    touched.dispatchEvent(click);
    isClicked = true;
  }

  /** Of a browser that makes a click of such a tap after all. */
  function dropSecondClick(event: MouseEvent): void {
    if (!isClicked || !event.isTrusted || !isByFinger(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  const early = { capture: true, passive: true };
  addEventListener('scroll', page.onScroll, early);
  addEventListener('touchstart', begin, early);
  addEventListener('touchmove', move, early);
  addEventListener('touchend', end, early);
  addEventListener('click', dropSecondClick, true);
}
