/*
 * Mounts the sign-in form's input in a real browser and checks two things: which key presses it
 * reports as Enter, and that the event log masks the account name.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { h } from 'vue';
import { EventLogger } from '@/main/services/log/event-logger';
import { mountForTest } from '@/ui/mount-for-test';
import Input from './Input.vue';

// Returns message keys untranslated, so no i18n plugin has to be installed.
vi.mock('vue-i18n', () => ({ useI18n: () => ({ t: (key: string) => key }) }));

let page: ReturnType<typeof mountForTest> | undefined;
afterEach(() => page?.unmount());

test('the enter key of a phone’s keyboard, whose keys have no code, signs in', () => {
  const onKeypressEnter = vi.fn();
  page = mountForTest(() =>
    h(Input, { id: 'password', field: 'password', label: '', allowEnter: true, onKeypressEnter }),
  );
  // Only `key` is set, which leaves the event's `code` an empty string.
  const press = (key: string) =>
    document.querySelector('#password')!.dispatchEvent(new KeyboardEvent('keydown', { key }));
  press('a');
  expect(onKeypressEnter).not.toHaveBeenCalled();
  press('Enter');
  expect(onKeypressEnter).toHaveBeenCalledOnce();
});

test('the account name is not written into the log', async () => {
  // Also keeps the output off the console.
  const log = vi.spyOn(console, 'info').mockReturnValue();
  const events = EventLogger.getInstance();
  events.start();
  page = mountForTest(() => h(Input, { id: 'account', field: 'account', label: '' }));
  const account = document.querySelector<HTMLInputElement>('#account')!;
  account.value = 'anna@orvel.test';
  account.dispatchEvent(new Event('change', { bubbles: true }));
  await vi.waitFor(() => expect(log).toHaveBeenCalled());
  events.stop();
  // The value is the last argument of the logged call, and must be masked.
  expect(log.mock.lastCall?.at(-1)).toBe('***');
});
