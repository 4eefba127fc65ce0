import { afterEach, expect, test, vi } from 'vitest';
import { h } from 'vue';
import { mountForTest } from '@/ui/mount-for-test';
import Input from './Input.vue';

vi.mock('vue-i18n', () => ({ useI18n: () => ({ t: (key: string) => key }) }));

let page: ReturnType<typeof mountForTest> | undefined;
afterEach(() => page?.unmount());

test('the enter key of a phone’s keyboard, whose keys have no code, signs in', () => {
  const onKeypressEnter = vi.fn();
  page = mountForTest(() =>
    h(Input, { id: 'password', field: 'password', label: '', allowEnter: true, onKeypressEnter }),
  );
  const press = (key: string) =>
    document.querySelector('#password')!.dispatchEvent(new KeyboardEvent('keydown', { key }));
  press('a');
  expect(onKeypressEnter).not.toHaveBeenCalled();
  press('Enter');
  expect(onKeypressEnter).toHaveBeenCalledOnce();
});
