/*
 * Checks presses, the choice of icons and the layout of groups by emitting pointer events straight
 * on the buttons, with no renderer or picture loading involved.
 */
import { type Container, Graphics } from 'pixi.js';
import { expect, test } from 'vitest';
import { CanvasButton } from './canvas-button';
import { CanvasButtonGroup } from './canvas-button-group';

/**
 * A drawn square has its size at once, so widths can be compared without waiting for an image.
 */
const icon = (size: number) => new Graphics().rect(0, 0, size, size).fill(0);
/**
 * The second child is the content container, added after the background; without a label its only
 * child is the icon.
 */
const shown = (button: CanvasButton) => (button.children[1] as Container).children[0];
const press = (button: CanvasButton, ...events: string[]) => {
  for (const name of events) button.emit(name as 'pointerup', { stopPropagation() {} } as never);
};

test('a press that slides off does nothing, not even later', () => {
  let clicks = 0;
  const button = new CanvasButton({ icon: icon(24), action: () => clicks++ });
  // The icon's 24 plus the default padding of 2 on both sides.
  expect([button.buttonWidth, button.buttonHeight]).toEqual([28, 28]);
  press(button, 'pointerdown', 'pointerupoutside', 'pointerup');
  expect(clicks).toBe(0);
  press(button, 'pointerdown', 'pointerup');
  expect(clicks).toBe(1);
  button.isDisabled = true;
  expect(button.eventMode).toBe('none');
  button.isDisabled = false;
  expect([button.eventMode, button.alpha]).toEqual(['static', 1]);
});

test('a checkbox shows the picture of its state', () => {
  const icons = { icon: icon(10), iconActive: icon(10), iconActiveHover: icon(10) };
  const button = new CanvasButton({ ...icons, type: 'checkbox' });
  press(button, 'pointerdown', 'pointerup');
  expect(shown(button)).toBe(icons.iconActive);
  press(button, 'pointerover');
  expect(shown(button)).toBe(icons.iconActiveHover);
  // The pointer is still over the button, but there is no `iconHover`, so the plain icon appears.
  press(button, 'pointerdown', 'pointerup');
  expect(shown(button)).toBe(icons.icon);
  // `iconActive` isn't a child at this moment, so only the button's own clean-up can reach it.
  button.destroy();
  expect(icons.iconActive.destroyed).toBe(true);
});

test('a group lays its buttons side by side, or one below the other and equally wide', () => {
  // A function, because a container has one parent and each group needs icons of its own.
  const buttons = () => [{ icon: icon(24) }, { icon: icon(26) }];
  const row = new CanvasButtonGroup({ buttons: buttons() });
  expect(row.buttons.map(({ x, y }) => [x, y])).toEqual([
    [0, 0],
    [28, 0],
  ]);
  const column = new CanvasButtonGroup({
    buttons: buttons(),
    orientation: 'vertical',
    separate: true,
    space: 5,
    disabled: true,
  });
  // The widths 28 and 30 both become 30, and the second button starts at 28 + 5 = 33.
  expect(column.buttons.map(({ y, buttonWidth }) => [y, buttonWidth])).toEqual([
    [0, 30],
    [33, 30],
  ]);
  expect(column.buttons.every(({ isDisabled }) => isDisabled)).toBe(true);
});
