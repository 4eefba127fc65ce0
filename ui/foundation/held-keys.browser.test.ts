/*
 * Sends real key presses to a button and a text field, to show that repeats are swallowed for the
 * first only.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { pressHeldKeysOnce } from './held-keys';

test('a key that is held down presses a button once, but goes on typing', async () => {
  pressHeldKeysOnce();
  const onClick = vi.fn();
  const [button, field] = [document.createElement('button'), document.createElement('input')];
  button.addEventListener('click', onClick);
  document.body.append(button, field);
  onTestFinished(() => {
    button.remove();
    field.remove();
  });
  button.focus();
  // Holds Enter for five keydowns before its release; without the guard, each would click.
  await userEvent.keyboard('{Enter>5/}');
  expect(onClick).toHaveBeenCalledOnce();
  field.focus();
  await userEvent.keyboard('{ >3/}');
  expect(field.value).toBe('   ');
});
