import { expect, it, vi } from 'vitest';
import { hookLocalStorage } from './mirrored-storage';

it('tells the app every change and asks it only for what is missing', () => {
  const stored = new Map([['empty', '']]);
  const local = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  };
  const prompt = vi.fn((text: string) => (text === 'app_getItem_lost' ? 'found' : null));
  const page = { localStorage: local as unknown as Storage, prompt };
  hookLocalStorage(page);

  const { localStorage } = page;
  localStorage.setItem('a', '1');
  const read = ['a', 'empty', 'lost', 'lost', 'unknown'].map((key) => localStorage.getItem(key));
  expect(read).toEqual(['1', '', 'found', 'found', null]);
  localStorage.removeItem('a');
  expect(prompt.mock.calls).toEqual([
    ['app_setItem_a', '1'],
    ['app_getItem_lost'],
    ['app_getItem_unknown'],
    ['app_removeItem_a'],
  ]);
});

it('leaves no old value to the next start when the web view is full', () => {
  const stored = new Map([['unit', 'mm']]);
  const local = { setItem() {}, removeItem: (key: string) => stored.delete(key) };
  const page = { localStorage: local as unknown as Storage, prompt: () => null };
  hookLocalStorage(page);
  page.localStorage.setItem('unit', 'in');
  expect(stored).toEqual(new Map());
});
