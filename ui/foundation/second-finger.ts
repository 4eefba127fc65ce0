import { isByFinger } from './late-taps';

/** The keys of the number keyboard take touches as such. */
const BUTTONS = 'button:enabled:not(.ovd-key), [role="button"]';
/** Longer than between the fingers of a pinch. */
const RESTING_MS = 300;
/** Who stays longer or moves farther has not tapped. */
const TAP_MS = 700;
const TAP_DISTANCE = 10;

/**
 * While another finger or the ball of a thumb rests on the glass, browsers make no click of a tap, and "stop" would be
 * dead for whoever holds the phone so. From now on the buttons of the page get theirs.
 */
export function clickForSecondFinger(): void {
  let touchedSince = 0;
  let press: { identifier: number; at: number; x: number; y: number; button: Element | null } | undefined;
  let isClicked = false;

  // Pointers would say more, but there is none for a tap beside a thumb that has scrolled the page.
  function begin({ touches, changedTouches, timeStamp: at }: TouchEvent): void {
    isClicked = false;
    if (touches.length === changedTouches.length) touchedSince = at;
    const { identifier, target, clientX: x, clientY: y } = changedTouches[0]!;
    const isSecond = at - touchedSince >= RESTING_MS;
    press = isSecond ? { identifier, at, x, y, button: (target as Element).closest(BUTTONS) } : undefined;
  }

  function end({ changedTouches, timeStamp }: TouchEvent): void {
    const finger = [...changedTouches].find(({ identifier }) => identifier === press?.identifier);
    if (!press || !finger) return;
    const { clientX, clientY } = finger;
    const distance = Math.hypot(clientX - press.x, clientY - press.y);
    if (timeStamp - press.at > TAP_MS || distance > TAP_DISTANCE) return;
    // Something may have opened over the button meanwhile.
    const touched = document.elementFromPoint(clientX, clientY);
    if (!touched || !press.button?.contains(touched)) return;
    const tap = { detail: 1, pointerType: 'touch', bubbles: true, cancelable: true, composed: true };
    touched.dispatchEvent(new PointerEvent('click', { ...tap, clientX, clientY }));
    isClicked = true;
  }

  /** Of a browser that makes a click of such a tap after all. */
  function dropSecondClick(event: MouseEvent): void {
    if (!isClicked || !event.isTrusted || !isByFinger(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  const early = { capture: true, passive: true };
  addEventListener('touchstart', begin, early);
  addEventListener('touchend', end, early);
  addEventListener('click', dropSecondClick, true);
}
