/*
 * Drives a mounted slider with artificial pointer events and checks the model value and the
 * reported changes. The cases cover which finger counts, when a movement is taken back or ignored,
 * and how two knobs share one track. Positions are given in percent of the track, which equal the
 * slider's values in these tests.
 */
import { expect, test, vi } from 'vitest';
import { nextTick } from 'vue';
import { sleep } from '@/common/timing';
import { PINCH_MS } from '../../foundation/pinch';
import { mountWithModel } from '../../mount-for-test';
import Slider from './Slider.vue';

/**
 * Only pointer 1 is primary, as with the first finger on a real screen. The track is measured
 * once, so it must not move during a test.
 */
function mountSlider(props: Record<string, unknown>) {
  const change = vi.fn();
  const page = mountWithModel(Slider, { onChange: change, ...props });
  const track = page.find('.ovd-slider__track')!;
  const { left, width } = track.getBoundingClientRect();
  const point = (type: string, percent: number, pointerId = 1) =>
    track.dispatchEvent(
      new PointerEvent(type, {
        clientX: left + (percent / 100) * width,
        bubbles: true,
        pointerId,
        pointerType: 'touch',
        isPrimary: pointerId === 1,
      }),
    );
  // The browser doesn't capture artificial pointers.
  track.setPointerCapture = () => {};
  return { ...page, change, point };
}

test('a slider follows the first finger in steps and reports the end', async () => {
  const { state, change, point, unmount } = mountSlider({ modelValue: 0, step: 5 });
  // The end of this press gets lost.
  point('pointerdown', 0, 3);
  // This finger has to take over although pointer 3 never sent a pointerup or pointercancel.
  point('pointerdown', 0);
  point('pointermove', 52);
  // A whole gesture of a second finger at 95 must neither move the knob nor end the first finger's
  // drag.
  for (const type of ['pointerdown', 'pointermove', 'pointerup']) point(type, 95, 2);
  // 52 snaps to 50 in steps of 5. The model follows during the drag, while the change is only
  // reported when the finger lifts.
  expect([state.modelValue, change.mock.calls]).toEqual([50, []]);
  await nextTick();
  point('pointermove', 58);
  point('pointerup', 58);
  expect([state.modelValue, change.mock.calls]).toEqual([60, [[60]]]);
  unmount();
});

test.each([20, null])('a slider takes its change back when the finger scrolls the page: %s', (modelValue) => {
  const { state, change, point, unmount } = mountSlider({ modelValue });
  point('pointerdown', 80);
  // The press alone must not move the value yet, since it may turn out to be the start of
  // scrolling.
  expect(state.modelValue).toBe(modelValue);
  point('pointermove', 90);
  point('pointercancel', 90);
  expect([state.modelValue, change.mock.calls]).toEqual([modelValue, []]);
  unmount();
});

test.each([1, 2])('two fingers that pinch leave the slider below finger %i', (below) => {
  const { state, change, point, unmount } = mountSlider({ modelValue: 20 });
  // The other finger gets the other id, 1 or 2. Finger 1 is the primary one, wherever it lies.
  const beside = { bubbles: true, pointerType: 'touch', pointerId: 3 - below, isPrimary: below === 2 };
  const pressBeside = () => document.body.dispatchEvent(new PointerEvent('pointerdown', beside));
  if (below === 2) pressBeside();
  point('pointerdown', 60, below);
  if (below === 1) pressBeside();
  point('pointermove', 80, below);
  point('pointerup', 80, below);
  expect([state.modelValue, change.mock.calls]).toEqual([20, []]);
  unmount();
});

test('quick taps beside a resting thumb move a slider', async () => {
  const { state, point, unmount } = mountSlider({ modelValue: 20 });
  const thumb = { bubbles: true, pointerType: 'touch', isPrimary: true };
  document.body.dispatchEvent(new PointerEvent('pointerdown', thumb));
  // After this wait the thumb and a new finger no longer count as a pinch, so the taps of the
  // non-primary pointer 2 move the slider.
  await sleep(PINCH_MS);
  for (const percent of [60, 80]) for (const type of ['pointerdown', 'pointerup']) point(type, percent, 2);
  expect(state.modelValue).toBe(80);
  unmount();
});

test('a finger that stops the rolling page on a slider leaves its value', () => {
  const { state, change, point, unmount } = mountSlider({ modelValue: 20 });
  // The scroll event right before the press tells the slider that the page is still rolling, so
  // the tap only stops it.
  document.dispatchEvent(new Event('scroll'));
  for (const type of ['pointerdown', 'pointerup']) point(type, 80);
  expect([state.modelValue, change.mock.calls]).toEqual([20, []]);
  unmount();
});

test('the knobs of a range change places and stay in order', async () => {
  const { state, point, unmount } = mountSlider({ modelValue: [20, 60], range: true });
  // 22 is nearest to the knob at 20. Dragged to 80 it passes the one at 60, and the same finger
  // then goes on moving the upper value.
  point('pointerdown', 22);
  point('pointermove', 80);
  await nextTick();
  expect(state.modelValue).toEqual([60, 80]);
  point('pointermove', 90);
  point('pointerup', 90);
  expect(state.modelValue).toEqual([60, 90]);
  unmount();
});

test.each([{ readonly: true }, { disabled: true }])('a slider that is %j does not move', async (props) => {
  const { state, find, point, unmount } = mountSlider({ modelValue: 20, ...props });
  point('pointerdown', 80);
  point('pointerup', 80);
  // The event doesn't bubble, so it has to be sent to the knob itself.
  find('[role=slider]')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'End' }));
  expect(state.modelValue).toBe(20);
  unmount();
});
