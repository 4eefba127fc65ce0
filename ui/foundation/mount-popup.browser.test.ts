/*
 * Mounts a small button component through `mountPopup` and reads the page to see when popups hide,
 * give way to others and disappear. A click on the button asks to hide, a double click emits
 * `close`, and its label shows the current `show` value.
 */
import { expect, test, vi } from 'vitest';
import { defineComponent, h, nextTick } from 'vue';
import { type MountPolicy, mountPopup } from './mount-popup';

const Sheet = defineComponent({
  props: { show: Boolean, label: String },
  emits: ['update:show', 'close'],
  setup:
    (props, { emit }) =>
    () =>
      h('button', { onClick: () => emit('update:show', false), onDblclick: () => emit('close') }, [
        `${props.label} ${props.show ? 'open' : 'hidden'}`,
      ]),
});

const open = (label: string, policy: Partial<MountPolicy> = {}, props = {}) =>
  mountPopup(Sheet, { show: true, label, ...props }, { appContext: null, ...policy });
const texts = () => [...document.querySelectorAll('button')].map((sheet) => sheet.textContent);

test('a popup hides first and leaves the page afterwards', async () => {
  open('a', { removeAfter: 30 });
  document.querySelector('button')!.click();
  await nextTick();
  // The click changes `show` at once, but the element stays for another 30 ms, time for a closing
  // transition.
  expect(texts()).toEqual(['a hidden']);
  await vi.waitFor(() => expect(texts()).toEqual([]));
});

test('in a container of its own a popup replaces the last one, whose late end does not remove the new one', async () => {
  const containerId = 'guide';
  open('a', { containerId, removeAfter: 30 });
  document.querySelector('button')!.click();
  open('b', { containerId });
  // Outlasts the 30 ms timer of `a`, which still fires after `b` has taken its place and must only
  // touch its own container.
  await new Promise((resolve) => setTimeout(resolve, 60));
  expect(texts()).toEqual(['b open']);
  open('c', { containerId }).unmount();
  expect(texts()).toEqual([]);
});

test('a popup that ends with "close" is removed before its caller is told', () => {
  const heard: unknown[] = [];
  open('a', { endsOn: 'close', removeAfter: 0 }, { onClose: () => heard.push(texts()) });
  document.querySelector('button')!.dispatchEvent(new MouseEvent('dblclick'));
  // One call that saw an empty page. Told before the removal, the caller would have seen `a open`.
  expect(heard).toEqual([[]]);
});
