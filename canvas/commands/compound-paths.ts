/*
 * Merges displays into one path, converts them to paths, and takes paths and texts apart again.
 * Each operation works the same way: it picks the displays that qualify, builds the new ones at
 * the old places in the view, and only then swaps old for new through replaceDisplays. If nothing
 * new comes out, the scene is left as it was. Taking apart goes through releaseObject, which
 * leaves the actual cutting to a Split function.
 */
import type { CanvasContext } from '../core/canvas-context';
import { byOrder, orderStep } from '../core/display-order';
import { resolveWhole } from '../core/end-edit';
import type { DisplayQuery } from '../core/resolve-displays';
import { isGroupTag } from '../core/tables';
import { hasPicture } from '../displays/component/composed-display';
import { buildCompoundPathDisplay, isFilled, leavesOf } from '../displays/compound-path';
import type { Display } from '../displays/display';
import type { OutlinedDisplay } from '../displays/display-paths';
import { createDisplayFn } from '../displays/factory';
import { PathDisplay } from '../displays/path-display';
import { getDisplayStyleRecord, getReleaseStyleRecord } from '../displays/style-record';
import { TextDisplay } from '../displays/text/text-display';
import { TextPart } from '../displays/text/text-part';
import { matrixIn, setTransformFromMatrix } from '../displays/transforms';
import { FillRule } from '../geometry/fill-rule';
import { invertMatrix, multiplyMatrices, translation } from '../geometry/matrix';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { type ReplaceOptions, replaceDisplays } from './replace-displays';

/** Whether the display is, or contains, a text that waits for its font. It has no outline yet, so nothing may replace it. */
export const isWaiting = (display: Display & { isIncomplete?: boolean }): boolean =>
  !!display.isIncomplete ||
  leavesOf(display).some((leaf) => leaf instanceof TextDisplay && leaf.isFontMissing);

const hasOutline = (display: Display): display is OutlinedDisplay =>
  !display.isPart &&
  !hasPicture(display) &&
  'toPathData' in display &&
  leavesOf(display).length > 0 &&
  !isWaiting(display);

/** Displays without pictures, from the bottom up. */
const outlined = (context: CanvasContext, query: DisplayQuery) =>
  resolveWhole(context, query).filter(hasOutline).sort(byOrder);

/** Makes one path of all contours. Where they overlap there are holes. */
export function makeCompoundPath(
  context: CanvasContext,
  query: DisplayQuery = 'selected',
  { json, ...options }: ReplaceOptions & { json?: DisplayPatch } = {},
): Display | null {
  const { view } = context;
  const displays = outlined(context, query);
  // Merging takes at least two displays, except for a text, whose signs are merged with each
  // other. If the query finds nothing, displays[0] is undefined and this returns null, too.
  if (displays.length < 2 && displays[0]?.type !== DisplayType.TEXT) return null;
  const { x, y } = view.getGroupBounds(displays, true);
  // json comes last, so a caller can choose another fill rule. With EVENODD, a spot inside two
  // contours is empty and one inside three is filled.
  const record = { fillRule: FillRule.EVENODD, ...json };
  const compound = buildCompoundPathDisplay(displays, view, record, translation(x, y));
  if (!compound) return null;
  const prevSelectedIDs = displays.map(({ id }) => id);
  const replacement = { old: displays, next: [compound], prevSelectedIDs };
  replaceDisplays(context, 'make_compound_path', replacement, options);
  return compound;
}

/**
 * A path has one fill, fill rule and layer. So a filled component, or one with several layers, becomes a path for each part.
 */
function pathsOf(display: OutlinedDisplay, { view }: CanvasContext): Display[] {
  const { groupTag: _own, ...style } = getDisplayStyleRecord(display);
  const leaves = leavesOf(display);
  // An unfilled component whose leaves all share one layer stays in one piece. With two layer tags
  // the set has size 2, and each leaf gets its own path.
  const isSplit = isFilled(display) || new Set(leaves.map(({ layerTag }) => layerTag)).size > 1;
  const parts = (isSplit ? leaves : [display]) as OutlinedDisplay[];
  const step = orderStep(parts.length);
  return parts.flatMap((part, at) => {
    const { fillRule } = part as { fillRule?: FillRule };
    const path = buildCompoundPathDisplay([part], view, { ...style, fillRule });
    // A blank text has no outline.
    if (!path?.isVaild()) return [];
    path.groupTag = isGroupTag(display.groupTag) ? display.groupTag : '';
    // The first part gets the display's own zOrder and the third lies two steps above it, so the
    // parts keep the sequence of the leaves.
    path.zOrder = display.zOrder + at * step;
    path.sourceId = display.id;
    return [path];
  });
}

/** Turns each display into a path of its own, and selects the paths. */
export function convertToPaths(
  context: CanvasContext,
  query: DisplayQuery = 'selected',
  { type, willRecord }: ReplaceOptions & { type?: DisplayType } = {},
): Display[] | null {
  const displays = outlined(context, query).filter((display) => !type || display.type === type);
  const paths = displays.flatMap((display) => pathsOf(display, context));
  if (paths.length === 0) return null;
  replaceDisplays(context, 'release_compound_path', { old: displays, next: paths }, { willRecord });
  return paths;
}

/**
 * A split only makes the new displays from the given attributes and returns them, or an empty
 * list. The swap in the scene is left to releaseObject.
 */
type Split<D extends Display> = (display: D, attributes: DisplayPatch, context: CanvasContext) => Display[];

/** Takes displays apart. The parts stay in the original's group. */
export function releaseObject<D extends Display>(
  context: CanvasContext,
  given: readonly D[],
  split: Split<D>,
  { json, ...options }: ReplaceOptions & { json?: DisplayPatch } = {},
): Display[] {
  const displays = given.filter(({ isPart }) => !isPart);
  if (displays.length === 0) return [];
  const parts = displays.flatMap((display) => {
    const { groupTag: _own, ...style } = getReleaseStyleRecord(display);
    const group = isGroupTag(display.groupTag) ? { groupTag: display.groupTag } : {};
    // Later fields win: json can override the style, the source and the group. Without a valid
    // group tag the field is left out.
    return split(display, { ...style, sourceId: display.id, ...group, ...json }, context);
  });
  if (parts.length === 0) return [];
  replaceDisplays(context, 'release_compound_path', { old: displays, next: parts }, options);
  return parts;
}

/** Makes a path of each contour of a path, or of each sign of a text. */
export const releaseCompoundChildren: Split<PathDisplay | TextDisplay> = (display, attributes, { view }) => {
  // A sign brings a fill rule and a matrix of its own, while the contours of a path share those of
  // the path.
  const sources =
    display instanceof TextDisplay
      ? display.computedSVG.map((sign) => ({ path: sign.dPath, fillRule: sign.fillRule, owner: sign }))
      : [...display.toPathData().iterateContoursAsPathData()].map((contour) => ({
          path: contour.toString(),
          fillRule: display.fillRule,
          owner: display,
        }));
  return sources.flatMap(({ path, fillRule, owner }) => {
    // A space has no path.
    const part = path && createDisplayFn(DisplayType.PATH, { ...attributes, dPath: path, fillRule });
    if (!part) return [];
    // The path data is in the owner's own coordinates, so the part needs the owner's matrix in the
    // view to appear at the same place.
    setTransformFromMatrix(part, matrixIn(owner, view));
    return [part];
  });
};

/** A text's signs, without the merged outline that the text may also have. */
const signsOf = (text: TextDisplay) =>
  text.children.filter((child): child is TextPart => child instanceof TextPart && child.sign !== '');

/** Makes a text of each sign, at the sign's place. */
export const releaseTextCharacters: Split<TextDisplay> = (text, attributes, { view }) =>
  signsOf(text).flatMap((sign) => {
    if (sign.sign.trim() === '') return [];
    const single = createDisplayFn(DisplayType.TEXT, { ...attributes, text: sign.sign });
    // The new text is made first, to learn where its sign lies inside it.
    const [own] = single instanceof TextDisplay ? signsOf(single) : [];
    if (!single || !own) return [];
    // The local transform must be current before it is inverted below.
    own.updateLocalTransform();
    // The text's matrix times that of its sign must give the old sign's matrix, hence the inverse.
    // If the old sign lies at x 50 and the new one at x 4 inside its text, the text goes to x 46.
    setTransformFromMatrix(single, multiplyMatrices(matrixIn(sign, view), invertMatrix(own.localTransform)));
    (single as TextDisplay).converHeightToFontSize();
    return [single];
  });

export function releaseCompoundPath(
  context: CanvasContext,
  query: DisplayQuery = 'selected',
  options?: ReplaceOptions,
): Display[] {
  // A text qualifies with any number of signs, a path only if it is a compound path.
  const displays = resolveWhole(context, query).filter(
    (display): display is PathDisplay | TextDisplay =>
      (display instanceof TextDisplay && !isWaiting(display)) ||
      (display instanceof PathDisplay && display.isCompoundPath),
  );
  return releaseObject(context, displays, releaseCompoundChildren, options);
}

export function releaseText(
  context: CanvasContext,
  query: DisplayQuery = 'selected',
  options?: ReplaceOptions,
): Display[] {
  // A text with one sign would only be replaced by its like. Spaces count as signs here, so a
  // letter with a space after it passes and yields one text.
  const texts = resolveWhole(context, query).filter(
    (display): display is TextDisplay =>
      display instanceof TextDisplay && !isWaiting(display) && signsOf(display).length > 1,
  );
  return releaseObject(context, texts, releaseTextCharacters, options);
}
