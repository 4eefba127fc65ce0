/*
 * Checks the tangent line mode through a whole canvas, once with an extension's plugin and once
 * without. The first test enters, changes and leaves the mode, then walks the three recorded steps
 * back and forth; the second shows that no steps are recorded without a plugin.
 */
import { expect, test, vi } from 'vitest';
import { EventEmitter } from '@/common/events';
import type { ChannelEvents } from '../../core/channels';
import { CanvasDriver } from '../../testing/driver';
import type { TangentLinePlugin, TangentLinePluginMode } from './tangent-line-mode';

/**
 * Leaves its mode as it was last set, so a state read after the mode has ended still shows the
 * last one that was asked for.
 */
class ExtensionPlugin extends EventEmitter<ChannelEvents> implements TangentLinePlugin {
  readonly name = 'TangentLineEditPlugin';
  mode: TangentLinePluginMode = 'DRAW';
  updateMode(mode: TangentLinePluginMode): void {
    this.mode = mode;
  }
  onEsc = vi.fn();
}

test('the steps of an extension that edits tangent lines are undone and redone', () => {
  const plugin = new ExtensionPlugin();
  const { canvas } = new CanvasDriver({ extConfig: { getPlugin: () => plugin } });
  const state = () => [canvas.modeManager.curSubEditModeName, plugin.mode];
  canvas.updateSubEditMode('TANGENT_LINE_EDIT', {});
  canvas.onEsc('key');
  expect(plugin.onEsc).toHaveBeenCalledWith('key');
  canvas.updateSubEditMode('TANGENT_LINE_EDIT', { mode: 'CLEAR' });
  canvas.updateSubEditMode(null);

  const back = [1, 2, 3].map(() => {
    canvas.undo();
    return state();
  });
  expect(back).toEqual([
    ['TANGENT_LINE_EDIT', 'CLEAR'],
    ['TANGENT_LINE_EDIT', 'DRAW'],
    [undefined, 'DRAW'],
  ]);
  expect(canvas.canUndo).toBe(false);
  while (canvas.canRedo) canvas.redo();
  expect(state()).toEqual([undefined, 'CLEAR']);
  // Every entry, also those made by undo and redo, must have been matched by removing the
  // forwarding listener.
  expect(plugin.listenerCount('MESSAGE_TO_MANAGER')).toBe(0);
});

test('without the extension the mode is there and does nothing', () => {
  const { canvas } = new CanvasDriver();
  canvas.updateSubEditMode('TANGENT_LINE_EDIT', {});
  canvas.onEsc();
  expect(canvas.modeManager.curSubEditModeName).toBe('TANGENT_LINE_EDIT');
  canvas.updateSubEditMode(null);
  expect(canvas.canUndo).toBe(false);
});
