import { createTaggedLogger } from '@/common/log';
import type { DisplayPatch } from '../vocab/display-json';
import type { Display } from './display';

const log = createTaggedLogger('[display]');

type DisplayMaker = (record?: DisplayPatch) => Display;

const makers = new Map<string, DisplayMaker>();

/**
 * Called by the module of each display class, so that displays can make others without knowing their classes. Gives
 * the maker whose place it takes.
 */
export function registerDisplay(type: string, make: DisplayMaker): DisplayMaker | undefined {
  const before = makers.get(type);
  makers.set(type, make);
  return before;
}

/** A new display from its record; nothing for an unknown type or a record that cannot be shown. */
export function createDisplayFn(type: string, record?: DisplayPatch): Display | undefined {
  try {
    return makers.get(type)?.(record);
  } catch (error) {
    log.warn('A display could not be made:', type, error);
    return undefined;
  }
}
