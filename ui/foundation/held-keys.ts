/**
 * A key that is held down repeats itself. For somebody with a heavy hand, that would press a button again and again, and
 * confirm unread what the first press has opened.
 */
export function pressHeldKeysOnce(): void {
  addEventListener(
    'keydown',
    (event) => {
      const isPress = ['Enter', ' ', 'Escape'].includes(event.key);
      if (!event.repeat || !isPress || (event.target as Element).matches('input, textarea')) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
}
