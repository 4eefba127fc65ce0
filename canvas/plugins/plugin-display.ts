/*
 * Builds a bare Pixi container or a display from the factory, and returns undefined for a type
 * that the factory doesn't make.
 */
import { Container } from 'pixi.js';
import type { PluginDisplayFactory } from '../core/canvas-plugin';
import { createDisplayFn } from '../displays/factory';
import { DisplayType } from '../vocab/display-types';

/** Makes displays for plugins. They can't be pressed or selected. */
export const createPluginDisplay: PluginDisplayFactory = (type, options) => {
  if (type === 'CONTAINER') return new Container();
  // The maxSize of 0 comes first, so a value in the options replaces it.
  const record = type === DisplayType.PATH && options ? { maxSize: 0, ...options } : options;
  const display = createDisplayFn(type, record);
  if (!display) return undefined;
  if (options) display.parseJSON({ enableFill: true });
  display.interactive = false;
  display.interactiveChildren = false;
  return display;
};
