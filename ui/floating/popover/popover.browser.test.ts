/*
 * Mounts the popover in a real browser and operates it with clicks, because visibility and
 * position need a real layout. One test lets the reference open the box and follows a chosen
 * action. The other leaves opening to the page and checks what the popover reports when it is
 * dismissed.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { h, nextTick, reactive } from 'vue';
import { mountForTest } from '../../mount-for-test';
import Popover from './Popover.vue';

/**
 * Searches the whole document again on each call, so a box outside the mounted page is found too.
 */
const box = () => document.querySelector<HTMLElement>('.ovd-popover');
const isShown = () => Boolean(box()?.checkVisibility());

test('a tap opens the actions, a tap on one chooses it and closes them', async () => {
  const select = vi.fn();
  const actions = [{ text: 'Rename' }, { text: 'Share', disabled: true }];
  const page = mountForTest(
    Popover,
    { actions, onSelect: select },
    { reference: () => h('button', { id: 'more' }, 'More') },
  );
  await userEvent.click(page.find('#more')!);
  // `placeBox` works asynchronously and writes `data-placement` after the coordinates, so the gap
  // can be measured once the attribute is there.
  await vi.waitFor(() => expect(box()!.dataset.placement).toBe('bottom'));
  const gap = box()!.getBoundingClientRect().top - page.find('#more')!.getBoundingClientRect().bottom;
  expect(gap).toBeGreaterThan(0);
  await userEvent.click(box()!.querySelector('button')!);
  expect(select).toHaveBeenCalledExactlyOnceWith(actions[0], 0);
  await vi.waitFor(() => expect(isShown()).toBe(false));
  page.unmount();
});

test.each([true, false])(
  'the page opens a manual popover from anywhere, the user dismisses it: overlay %s',
  async (overlay) => {
    const update = vi.fn();
    // Plays the part of a parent with `v-model:show`: the popover only asks for a change, and the
    // handler writes it back.
    const state = reactive<Record<string, unknown>>({
      show: false,
      trigger: 'manual',
      overlay,
      'onUpdate:show': (show: boolean) => {
        update(show);
        state.show = show;
      },
    });
    const page = mountForTest({
      render: () => [
        h(Popover, state, { reference: () => h('b', 'Server'), default: () => 'Europe' }),
        h('button', { id: 'open', onClick: () => (state.show = true) }, 'Open'),
      ],
    });
    page.find('b')!.click();
    expect(update).not.toHaveBeenCalled();
    await userEvent.click(page.find('#open')!);
    await nextTick();
    expect(isShown()).toBe(true);
    await userEvent.click(document.body, { position: { x: 300, y: 300 } });
    // Opening by the page itself reports nothing, so the single call comes from the dismissal.
    expect(update.mock.calls).toEqual([[false]]);
    page.unmount();
  },
);
