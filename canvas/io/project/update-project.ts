/*
 * Brings the canvases of a stored project up to the form that the current code works with, and
 * reports on their texts. Damaged records go first, then colours, texts and pictures are converted
 * and missing flags filled in, and finally the group table is rebuilt from the tags still in use.
 * The canvases are changed in place, and `version` decides which of the older conversions apply.
 * Findings from all canvases are gathered in one `ProjectCheck`.
 */
import { ownValue } from '@/common/plain-data';
import { isRecord } from '@/common/records';
import {
  defaultLayerColorOf,
  getTextFontAttrs,
  isOlderRecord,
  migrateDisplayLayerColor,
  migrateLayerDataColor,
  scaleTextSpacingByScale,
  stripSingleMemberGroupTags,
  UNVERSIONED,
} from '../../core/record-migration';
import { createGroupEntry, type GroupMap, isGroupTag, type LayerMap } from '../../core/tables';
import type { DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';

/** One canvas of a project file. */
export interface StoredCanvas {
  id: string;
  displays: DisplayPatch[];
  groupData?: GroupMap;
  layerData?: LayerMap;
}

export interface FontAttributes {
  fontFamily: string;
  fontSubfamily: string;
  fontSource: string;
  isUppercase: boolean;
}

export interface ProjectFonts {
  /** Returns something if the font is available. */
  getFont?(attributes: FontAttributes): unknown;
}

export interface TextAdapter {
  isTextNeededAdapt(text: DisplayPatch): boolean;
  /** Returns the fields of the text's record that have to change. */
  adaptMText(text: DisplayPatch): DisplayPatch;
  detectSupportTextToPath(text: DisplayPatch): boolean;
}

export interface LostFontText {
  canvasIndex: number;
  canvasId: string;
  /**
   * Counted after damaged records were dropped, so it can be lower than the position in the stored
   * file.
   */
  displayIndex: number;
  text: DisplayPatch;
  fontAttrs: FontAttributes;
}

export interface ProjectCheck {
  hasBetaText: boolean;
  /**
   * Stays true until one text fails the adapter's test, and therefore also without texts or
   * without an adapter.
   */
  supportTextToPath: boolean;
  /** The font families that the provider doesn't have. */
  lossFonts: string[];
  lossFontTextInfos: LostFontText[];
}

/** In this version, the sharpness of pictures was counted from 0. */
const CENTRED_SHARPNESS_VERSION = '2.0.77-fennowmax';

type StoredText = DisplayPatch & { style?: Partial<Record<string, unknown>> };

/** Updates the canvases of a stored project in place, and returns which fonts are missing. */
export function checkAndPreprocessDisplays(
  canvases: StoredCanvas[],
  fonts: ProjectFonts | undefined,
  texts: TextAdapter | undefined,
  types: Pick<typeof DisplayType, 'TEXT' | 'BITMAP'> = DisplayType,
  version = UNVERSIONED,
): ProjectCheck {
  const check: ProjectCheck = {
    hasBetaText: false,
    supportTextToPath: true,
    lossFonts: [],
    lossFontTextInfos: [],
  };
  for (const [canvasIndex, canvas] of canvases.entries()) {
    // Has to come first: the steps below read fields of every display and would throw on a null
    // entry.
    dropDamaged(canvas);
    // Runs before `groupsInUse`, so that a tag removed here gets no entry in the group table.
    if (isOlderRecord(version, '2.0.0')) stripSingleMemberGroupTags(canvas);
    migrateLayerDataColor(canvas);
    for (const [displayIndex, display] of canvas.displays.entries()) {
      updateLayer(display);
      if (display.type === types.TEXT) {
        // Adapting comes before the font is looked up, because it can change the fields that name
        // the font.
        adaptText(display, texts, check);
        if (isOlderRecord(version, '1.3.0')) scaleTextSpacingByScale(display);
        const fontAttrs = getTextFontAttrs(display);
        // Without a font provider, every text is reported as missing its font.
        if (!fonts?.getFont?.(fontAttrs)) {
          const place = { canvasIndex, canvasId: canvas.id, displayIndex };
          check.lossFontTextInfos.push({ ...place, text: display, fontAttrs });
        }
      }
      if (display.type === types.BITMAP) updatePicture(display, version);
      display.visibleState ??= true;
      display.enableTransform ??= true;
      // Depends on the line above. A stored `enableTransform` of false without a lock state gives
      // a locked display; if both are missing, the display is unlocked.
      display.lockState ??= !display.enableTransform;
    }
    canvas.groupData = groupsInUse(canvas);
    for (const layer of Object.values(canvas.layerData ?? {})) layer.visible ??= true;
  }
  // Two texts in the same missing family give one entry here, but two in `lossFontTextInfos`.
  check.lossFonts = [...new Set(check.lossFontTextInfos.map(({ fontAttrs }) => fontAttrs.fontFamily))];
  return check;
}

/**
 * Keeps just the groups that some display belongs to. Stored values override the defaults of a new
 * entry, a tag without a stored entry gets the defaults, and repeated tags collapse into one key.
 */
function groupsInUse({ displays, groupData }: StoredCanvas): GroupMap {
  const tags = displays.map(({ groupTag }) => groupTag).filter(isGroupTag);
  return Object.fromEntries(
    tags.map((tag) => [tag, { ...createGroupEntry(tag), ...ownValue(groupData ?? {}, tag) }]),
  );
}

/** The valid entries of a table that may be damaged. */
export const soundEntries = <T>(table: Record<string, T> | null | undefined): Record<string, T> =>
  isRecord(table) ? Object.fromEntries(Object.entries(table).filter(([, entry]) => isRecord(entry))) : {};

/** Drops damaged records, so that the others can still be opened. */
function dropDamaged(canvas: StoredCanvas): void {
  const { displays, layerData } = canvas;
  // A list that isn't an array becomes an empty one, so the canvas still opens.
  canvas.displays = Array.isArray(displays) ? displays.filter(isRecord) : [];
  if (layerData) canvas.layerData = soundEntries(layerData);
}

function updateLayer(display: DisplayPatch): void {
  // If either field is missing, both are set, so that tag and colour agree.
  if (!display.layerTag || !display.layerColor) {
    const layer = defaultLayerColorOf(display);
    Object.assign(display, { layerTag: layer, layerColor: layer });
  }
  migrateDisplayLayerColor(display);
}

function adaptText(text: StoredText, texts: TextAdapter | undefined, check: ProjectCheck): void {
  // A damaged style is removed, because the last line of this function writes into it.
  if (!isRecord(text.style)) delete text.style;
  if (texts?.isTextNeededAdapt(text)) {
    Object.assign(text, texts.adaptMText(text));
    check.hasBetaText = true;
  }
  if (texts && !texts.detectSupportTextToPath(text)) check.supportTextToPath = false;
  // An empty string counts as missing too, which `??=` would have kept.
  if (text.style) text.style.fontSource ||= 'system';
}

/** Joins the two lists of filters in a project file. Filters that older versions don't know are stored separately. */
export function joinFilters(picture: DisplayPatch): void {
  const { filterList, filterList_V2 } = picture as Record<string, unknown>;
  // A list that is absent or not an array is skipped. For example, ['a', 'b'] and ['b', 'c']
  // become ['a', 'b', 'c'].
  picture.filterList = [...new Set([filterList, filterList_V2].filter(Array.isArray).flat())];
}

function updatePicture(picture: DisplayPatch, version: string): void {
  joinFilters(picture);
  // Moves the zero point to 50: a stored -20 becomes 30, and a missing value becomes 50. The shift
  // isn't marked in the record, so it must run only once on the same data.
  if (version === CENTRED_SHARPNESS_VERSION) picture.sharpness = Number(picture.sharpness ?? 0) + 50;
}
