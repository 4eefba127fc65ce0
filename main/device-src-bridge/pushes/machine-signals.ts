/*
 * Turns three events of a connected machine into pushes to the native side: head positions, short
 * presses and long presses. The mirror starts it for each new current device and calls the
 * returned function before it follows the next one. The payloads don't name the machine, so two
 * machines followed at once could not be told apart.
 */
import type { Ext } from '@/ext-framework/contract/ext';
import type { ExtEventArgs } from '@/ext-framework/contract/ext-events';
import { tellNative } from './native-side';

/**
 * A code without an entry gives undefined, and its press is not forwarded.
 */
const BUTTONS: Partial<Record<string, 'process' | 'walkBorder' | 'pedal'>> = {
  1: 'process',
  2: 'walkBorder',
  5: 'pedal',
};

/**
 * For example, 12.3456 becomes 1234.56, is rounded to 1235 and comes out as 12.35.
 */
const toHundredths = (value: number) => Math.round(value * 100) / 100;

const buttonPressed = (press: 'short' | 'long') => (code: string) => {
  const button = BUTTONS[code];
  if (button) void tellNative((to) => to.deviceButton({ press, button }));
};

/**
 * Made once for the module, so that on and off are given the same function.
 */
const onShortPress = buttonPressed('short');
const onLongPress = buttonPressed('long');

/**
 * A report may spell its axes in either case. Lower case wins, even when it is 0, and an axis that
 * is missing in both becomes 0: { X: 5.678, y: 2 } is sent as { x: 5.68, y: 2 }.
 */
function onHeadMoved({ x, X = 0, y, Y = 0 }: ExtEventArgs['autoReportPoint'][0]): void {
  const position = { x: toHundredths(x ?? X), y: toHundredths(y ?? Y) };
  void tellNative((to) => to.laserHeadPosition(position));
}

/**
 * Forwards the movements of the machine's head and the presses of its button to the native side. Returns a function that
 * ends this.
 */
export function followMachineSignals(ext: Ext): () => void {
  ext.on('autoReportPoint', onHeadMoved);
  ext.on('SHOERT_PRESS', onShortPress);
  ext.on('LONG_PRESS', onLongPress);
  return () => {
    ext.off('autoReportPoint', onHeadMoved);
    ext.off('SHOERT_PRESS', onShortPress);
    ext.off('LONG_PRESS', onLongPress);
  };
}
