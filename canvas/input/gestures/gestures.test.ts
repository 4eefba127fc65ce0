/*
 * Plays lists of pointer steps through a real PointerManager and compares the names of the events
 * that a container hears. The helpers build the steps for taps and for two fingers. One manager
 * serves a whole list, so what a recognizer keeps from one gesture can affect the next.
 */
import { Container } from 'pixi.js';
import { expect, test } from 'vitest';
import { GestureEvent } from '../../vocab/events';
import type { GestureInput } from './gesture-input';
import { PointerManager } from './pointer-manager';

type Step = [time: number, type: string, pointerId: number, x: number, y: number, button?: number];

/** What an object hears while the pointers do this. */
function play(steps: Step[]): { heard: string[]; last?: GestureInput } {
  let last: GestureInput | undefined;
  const heard: string[] = [];
  const manager = new PointerManager();
  const target = new Container() as Container & {
    on(name: string, listener: (event: unknown, input: GestureInput) => void): void;
  };
  for (const name of Object.values(GestureEvent)) {
    for (const suffix of ['', '-start', '-move', '-end']) {
      target.on(`${name}${suffix}`, (_event, input) => {
        last = input;
        heard.push(`${name}${suffix}`);
      });
    }
  }
  for (const [at, type, pointerId, pageX, pageY, button = 0] of steps) {
    const pointer = { pointerId, pageX, pageY, button, pointerType: 'touch', isPrimary: pointerId === 1 };
    const nativeEvent = { ...pointer, type: `pointer${type}`, timeStamp: 1000 + at };
    // A touch press counts whatever its button, so only a mouse shows that other buttons are
    // ignored.
    if (button > 0) nativeEvent.pointerType = 'mouse';
    manager.forgetLost(nativeEvent);
    manager.processPointer({ nativeEvent }, target);
  }
  expect(manager.pointers).toEqual([]);
  return { heard, last };
}

const tap = (at: number, x = 0, y = 0): Step[] => [
  [at, 'down', 1, x, y],
  [at + 10, 'up', 1, x, y],
];

/** Both fingers by so much at each of the steps. */
const together = (dx: number, dy: number, count: number): Step[] =>
  Array.from({ length: 2 * count }, (_, index) => {
    // Each step is a move of finger 1 and then one of finger 2. With dx 20, index 3 is step 2 of
    // finger 2: x is 100 + 40 = 140, at 130 ms.
    const step = Math.floor(index / 2) + 1;
    return [100 + 10 * index, 'move', 1 + (index % 2), (index % 2) * 100 + step * dx, step * dy];
  });

const twoFingers = (moves: Step[], end = 'up'): Step[] => [
  [0, 'down', 1, 0, 0],
  [10, 'down', 2, 100, 0],
  ...moves,
  [900, end, 1, 0, 0],
  [910, end, 2, 100, 0],
];

// The second press has to come more than 16 and less than 300 ms after the first, and less than 8
// pixels away. 200 ms and 5 pixels pass, while 10 ms or 10 pixels don't.
test.each<[string, Step[], string[]]>([
  ['two quick taps', [...tap(0), ...tap(200, 5)], ['DOUBLE_CLICK-end', 'DOUBLE_CLICK']],
  ['two taps in one event', [...tap(0), ...tap(10)], []],
  ['two taps beside each other', [...tap(0), ...tap(200, 10)], []],
  [
    'a right button',
    [
      [0, 'down', 1, 0, 0, 2],
      [1200, 'up', 1, 0, 0, 2],
    ],
    [],
  ],
])('%s', (_name, steps, expected) => {
  expect(play(steps).heard.filter((name) => !name.startsWith('LONG_PRESS'))).toEqual(expected);
});

test.each<[number, string[]]>([
  [1200, ['LONG_PRESS-start', 'LONG_PRESS-end', 'LONG_PRESS']],
  [800, ['LONG_PRESS-start']],
])('a finger that leaves after %i ms', (time, expected) => {
  expect(
    play([
      [0, 'down', 1, 0, 0],
      [time, 'up', 1, 0, 0],
    ]).heard,
  ).toEqual(expected);
});

test('two fingers tap, move the view or pinch, by the direction in which they move', () => {
  const heard = (steps: Step[]) => play(steps).heard.filter((name) => !name.startsWith('LONG_PRESS'));
  const tapped = twoFingers([]).map(([time, ...rest]): Step => [time > 100 ? time - 800 : time, ...rest]);
  expect(heard(tapped)).toEqual(['TWO_FINGER_TAP-start', 'TWO_FINGER_TAP-end', 'TWO_FINGER_TAP']);

  // These are eight moves: the fifth starts the pan, the next three emit PAN-move, and the last
  // lift ends it.
  const pan = heard(twoFingers(together(20, 0, 4)));
  expect([...new Set(pan)]).toEqual(['TWO_FINGER_TAP-start', 'PAN-start', 'PAN-move', 'PAN-end', 'PAN']);
  // The fingers move alike, so it isn't their distance that makes this a pinch but the centre's
  // direction: 45 degrees is more than 20 off either axis.
  const pinch = heard(twoFingers(together(20, 20, 4)));
  expect([...new Set(pinch)]).toEqual([
    'TWO_FINGER_TAP-start',
    'PINCH-start',
    'PINCH-move',
    'PINCH-end',
    'PINCH',
  ]);
  // The phone takes the fingers: the next gesture counts from the beginning.
  expect(
    heard([...twoFingers(together(20, 0, 4), 'cancel'), ...twoFingers(together(20, 0, 2))]),
  ).not.toContain('PAN');
  // The fingers were lifted unnoticed while the phone was asleep.
  const lost = twoFingers(together(20, 20, 4)).slice(0, -2);
  // The new press cancels both old fingers, which resets the recognizer, so the tap's lift doesn't
  // end the old pinch.
  expect(heard([...lost, ...tap(5000)])).not.toContain('PINCH');
});

// The second press moves the centre from 30 to 115, but prevDelta becomes 30 and offsetDelta 115,
// so deltaX stays 30 + 115 - 115 = 30. Its TWO_FINGER_TAP-start is the last event heard.
test('a finger that joins or leaves makes no jump', () => {
  const { last } = play([
    [0, 'down', 1, 0, 0],
    [100, 'move', 1, 30, 0],
    [200, 'down', 2, 200, 0],
    [300, 'up', 2, 200, 0],
    [1400, 'up', 1, 30, 0],
  ]);
  expect(last).toMatchObject({ deltaX: 30, maxPointers: 2 });
});
