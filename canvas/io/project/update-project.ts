import { ownValue } from '@/common/plain-data';
import { compareVersion } from '@/common/versions';
import {
  createGroupEntry,
  GROUP_TAG_PREFIX,
  type GroupMap,
  isGroupTag,
  type LayerMap,
} from '../../core/tables';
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
  /** Whether the font is there. */
  getFont?(attributes: FontAttributes): unknown;
}

export interface TextAdapter {
  isTextNeededAdapt(text: DisplayPatch): boolean;
  /** What changes in the text's record. */
  adaptMText(text: DisplayPatch): DisplayPatch;
  detectSupportTextToPath(text: DisplayPatch): boolean;
}

export interface LostFontText {
  canvasIndex: number;
  canvasId: string;
  displayIndex: number;
  text: DisplayPatch;
  fontAttrs: FontAttributes;
}

export interface ProjectCheck {
  hasBetaText: boolean;
  supportTextToPath: boolean;
  /** Families that the provider doesn't have. */
  lossFonts: string[];
  lossFontTextInfos: LostFontText[];
}

/** Of a project whose version nobody knows. */
const UNKNOWN_VERSION = '0.0.0.0';
/** Its pictures counted their sharpness from 0. */
const CENTRED_SHARPNESS_VERSION = '2.0.77-fennowmax';

const Layer = { BLUE: '#2366ff', RED: '#fe0002', BLACK: '#000000', OLD_BLACK: '#444444' } as const;

/** Before there were layers, the colour of the line said how a display was worked on. */
const LAYERS_OF_LINES: Record<number, string> = {
  16421416: Layer.BLUE,
  10036991: Layer.RED,
  2597107: Layer.RED,
};

type StoredText = DisplayPatch & { style?: Partial<Record<string, unknown>> };

/** Brings the canvases of a stored project up to date, in place, and tells what its texts lack. */
export function checkAndPreprocessDisplays(
  canvases: StoredCanvas[],
  fonts: ProjectFonts | undefined,
  texts: TextAdapter | undefined,
  types: Pick<typeof DisplayType, 'TEXT' | 'BITMAP'> = DisplayType,
  version = UNKNOWN_VERSION,
): ProjectCheck {
  const isOlderThan = (other: string) => version !== UNKNOWN_VERSION && compareVersion(version, other) < 0;
  const check: ProjectCheck = {
    hasBetaText: false,
    supportTextToPath: true,
    lossFonts: [],
    lossFontTextInfos: [],
  };
  for (const [canvasIndex, canvas] of canvases.entries()) {
    if (isOlderThan('2.0.0')) dissolveSingles(canvas.displays);
    renameOldBlack(canvas);
    const groups: GroupMap = {};
    for (const [displayIndex, display] of canvas.displays.entries()) {
      updateLayer(display, types);
      if (display.type === types.TEXT) {
        adaptText(display, texts, check);
        if (isOlderThan('1.3.0')) scaleSpacing(display);
        const fontAttrs = fontOf(display);
        if (!fonts?.getFont?.(fontAttrs)) {
          if (!check.lossFonts.includes(fontAttrs.fontFamily)) check.lossFonts.push(fontAttrs.fontFamily);
          check.lossFontTextInfos.push({
            canvasIndex,
            canvasId: canvas.id,
            displayIndex,
            text: display,
            fontAttrs,
          });
        }
      }
      if (display.type === types.BITMAP) updatePicture(display, version);
      const tag = display.groupTag;
      if (isGroupTag(tag)) {
        groups[tag] = { ...createGroupEntry(tag), ...ownValue(canvas.groupData ?? {}, tag) };
      }
      display.visibleState ??= true;
      display.enableTransform ??= true;
      display.lockState ??= !display.enableTransform;
    }
    canvas.groupData = groups;
    for (const layer of Object.values(canvas.layerData ?? {})) layer.visible ??= true;
  }
  return check;
}

/** Groups of one are none. */
function dissolveSingles(displays: DisplayPatch[]): void {
  const sizes = new Map<string | undefined, number>();
  for (const { groupTag } of displays) sizes.set(groupTag, (sizes.get(groupTag) ?? 0) + 1);
  for (const display of displays) {
    if (isGroupTag(display.groupTag) && sizes.get(display.groupTag) === 1) {
      display.groupTag = display.groupTag.slice(GROUP_TAG_PREFIX.length);
    }
  }
}

function renameOldBlack({ layerData }: StoredCanvas): void {
  const old = layerData?.[Layer.OLD_BLACK];
  if (!old) return;
  delete layerData[Layer.OLD_BLACK];
  layerData[Layer.BLACK] = old;
}

function updateLayer(display: DisplayPatch, types: { BITMAP: string }): void {
  let layer: string | undefined;
  if (!display.layerTag || !display.layerColor) {
    const byLine = LAYERS_OF_LINES[display.lineColor as number] ?? Layer.BLACK;
    layer = display.type === types.BITMAP ? Layer.BLUE : byLine;
  } else if (display.layerTag === Layer.OLD_BLACK) layer = Layer.BLACK;
  if (layer) Object.assign(display, { layerTag: layer, layerColor: layer });
}

function adaptText(text: StoredText, texts: TextAdapter | undefined, check: ProjectCheck): void {
  if (texts?.isTextNeededAdapt(text)) {
    Object.assign(text, texts.adaptMText(text));
    check.hasBetaText = true;
  }
  if (texts && !texts.detectSupportTextToPath(text)) check.supportTextToPath = false;
  if (text.style) text.style.fontSource ||= 'system';
}

/** Gaps were once those of the text before it was scaled. */
function scaleSpacing({ style, scale }: StoredText): void {
  for (const gap of ['leading', 'letterSpacing']) {
    if (style?.[gap]) style[gap] = Number(style[gap]) * (scale?.y ?? 1);
  }
}

function fontOf({ style = {} }: StoredText): FontAttributes {
  const { fontFamily, fontSubfamily, fontSource, isUppercase } = style;
  return {
    fontFamily: String([fontFamily].flat()[0] ?? ''),
    fontSubfamily: String(fontSubfamily ?? ''),
    fontSource: String(fontSource ?? ''),
    isUppercase: !!isUppercase,
  };
}

function updatePicture(picture: DisplayPatch, version: string): void {
  const { filterList = [], filterList_V2 = [] } = picture as Record<string, string[] | undefined>;
  picture.filterList = [...filterList, ...filterList_V2];
  if (version === CENTRED_SHARPNESS_VERSION) picture.sharpness = Number(picture.sharpness ?? 0) + 50;
}
