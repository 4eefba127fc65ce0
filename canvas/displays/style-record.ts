import { copyData } from '@/common/plain-data';
import type { PlainRecord } from '@/common/records';
import { clonePickDisplayStyle } from '../paint/display-style';
import { DisplayType } from '../vocab/display-types';
import type { Display } from './display';

/** The fields that a display passes on to its replacement. */
export const HANDED_ON_KEYS = [
  'isFill',
  'lockRatio',
  'zOrder',
  'groupTag',
  'layerTag',
  'layerColor',
  'visible',
  'enableFill',
  'enableTransform',
  'lockState',
  'visibleState',
  'name',
  'originColor',
  'sourceId',
] as const;

export const STYLE_ATTR_KEYS = [...HANDED_ON_KEYS, 'fontData'] as const;

const OWN_KEYS: Record<string, readonly string[]> = {
  [DisplayType.TEXT]: ['style'],
  [DisplayType.PATH]: ['fillRule'],
};

/** Read by name, as some of them are getters. */
function presentFields(display: Display, keys: readonly string[]): PlainRecord {
  const fields = display as unknown as PlainRecord;
  return Object.fromEntries(keys.filter((key) => fields[key] !== undefined).map((key) => [key, fields[key]]));
}

/** The style for a display that replaces this one. */
export function getDisplayStyleRecord(display: Display): PlainRecord {
  return { ...presentFields(display, STYLE_ATTR_KEYS), ...copyData(display.displayStyle) };
}

/** The style for the displays into which a group or a component is taken apart. */
export function getReleaseStyleRecord(display: Display): PlainRecord {
  const keys = [...STYLE_ATTR_KEYS, ...(OWN_KEYS[display.type] ?? [])];
  return { ...presentFields(display, keys), ...clonePickDisplayStyle(display.displayStyle ?? {}) };
}
