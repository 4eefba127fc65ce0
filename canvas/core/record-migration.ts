import { compareVersion } from '@/common/versions';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { GROUP_TAG_PREFIX, type LayerMap } from './tables';

// Updates projects of older versions.

/** Records with this version, or without any, are never migrated. */
export const UNVERSIONED = '0.0.0.0';

const OLD_BLACK = '#444444';
const BLACK = '#000000';
const BLUE = '#2366ff';
const RED = '#fe0002';

/** The layers for the line colours that were used before there were layers. */
const LAYER_OF_LINE_COLOR: Record<number, string> = { 16421416: BLUE, 10036991: RED, 2597107: RED };

interface TextRecord extends DisplayPatch {
  style?: {
    leading?: number;
    letterSpacing?: number;
    fontFamily?: string | string[];
    fontSubfamily?: string;
    fontSource?: string;
    isUppercase?: boolean;
  };
}

/** Compares versions part by part, as whole numbers. Returns 0 if one of them is missing. */
export function compareRecordVersions(a?: string, b?: string, majorMinorOnly = false): 1 | -1 | 0 {
  const cut = (version = '') => (majorMinorOnly ? version.split('.').slice(0, 2).join('.') : version);
  return compareVersion(cut(a), cut(b));
}

/** Whether a record is older than the version in which a migration was introduced. */
export function isOlderRecord(version: string | undefined, than: string): boolean {
  return version !== UNVERSIONED && compareRecordVersions(version, than) < 0;
}

/** For projects before 2.0.0: a group with only one member is dissolved. */
export function stripSingleMemberGroupTags({ displays }: { displays: DisplayPatch[] }): void {
  const members = new Map<string, number>();
  for (const { groupTag = '' } of displays) members.set(groupTag, (members.get(groupTag) ?? 0) + 1);
  for (const display of displays) {
    const { groupTag } = display;
    if (typeof groupTag === 'string' && members.get(groupTag) === 1)
      display.groupTag = groupTag.replace(GROUP_TAG_PREFIX, '');
  }
}

export function migrateLayerDataColor({ layerData }: { layerData?: LayerMap }): void {
  const old = layerData?.[OLD_BLACK];
  if (!layerData || !old) return;
  layerData[BLACK] = old;
  delete layerData[OLD_BLACK];
}

/** The layer colour for a display without a layer. */
export function defaultLayerColorOf({ type, lineColor }: DisplayPatch): string {
  if (type === DisplayType.BITMAP) return BLUE;
  return LAYER_OF_LINE_COLOR[lineColor as number] ?? BLACK;
}

export function migrateDisplayLayerColor(record: DisplayPatch): void {
  if (record.layerTag === OLD_BLACK) Object.assign(record, { layerTag: BLACK, layerColor: BLACK });
}

/** For projects before 1.3.0, where a text's spacing didn't grow with its scale. */
export function scaleTextSpacingByScale({ style, scale }: TextRecord): void {
  if (!style || !scale) return;
  if (style.leading) style.leading *= scale.y;
  if (style.letterSpacing) style.letterSpacing *= scale.y;
}

export function getTextFontAttrs({ style = {} }: TextRecord) {
  return {
    fontFamily: [style.fontFamily].flat()[0] ?? '',
    fontSubfamily: style.fontSubfamily ?? '',
    fontSource: style.fontSource ?? '',
    isUppercase: style.isUppercase ?? false,
  };
}
