import { createTaggedLogger } from '@/common/log';
import type { DisplayPatch } from '../vocab/display-json';
import type { Display } from './display';

const log = createTaggedLogger('[display]');

type DisplayMaker = (record?: DisplayPatch) => Display;

const makers = new Map<string, DisplayMaker>();

/**
 * Each module of a display class calls this, so that displays can make others without importing their classes. Returns the
 * maker that is replaced.
 */
export function registerDisplay(type: string, make: DisplayMaker): DisplayMaker | undefined {
  const before = makers.get(type);
  makers.set(type, make);
  return before;
}

/** Makes a display from its record. Undefined for an unknown type or a record that can't be shown. */
export function createDisplayFn(type: string, record?: DisplayPatch): Display | undefined {
  try {
    return makers.get(type)?.(record);
  } catch (error) {
    log.warn('A display could not be made:', type, error);
    return undefined;
  }
}
