/*
 * Paints the selected texts as bitmaps and turns paths traced in those bitmaps into path displays
 * that lie over the texts. Each picture carries the id, scale and padding that must come back with
 * its path, because they are what maps picture pixels back to the text. The new lines are added as
 * one change, and lines that belong together are grouped in it.
 */
import { buildDisplays } from '../core/build-displays';
import type { CanvasContext } from '../core/canvas-context';
import { isGroupTag } from '../core/tables';
import type { Display } from '../displays/display';
import { createDisplayFn } from '../displays/factory';
import { matrixIn, setTransformFromMatrix } from '../displays/transforms';
import { IDENTITY, matrixOf, scaling, translation } from '../geometry/matrix';
import type { Point } from '../geometry/types';
import { createGroup } from '../selection/groups';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { putOnTop, replaceDisplays } from './replace-displays';

const PADDING = 10;
const INK = '#000000';
/** In pixels. On a picture with a smaller side no line can be found. */
const LEAST_SIDE = 200;

export interface TextPicture {
  imageData: ImageData | undefined;
  /** The id of the text. */
  id: string;
  scale: Point;
  padding: number;
}

interface Renderer {
  getDisplayRenderData?(
    display: object,
    scale: number,
    padding: number,
  ): { imageData: ImageData; imageDataScale: number } | undefined;
}

/** Pictures of the selected texts, for a host that finds the lines in them. */
export function pictureTexts(context: CanvasContext): TextPicture[] {
  const { scene, selection } = context;
  const { displays } = selection;
  // One display of another type empties the whole result, so a mixed selection gives no pictures.
  if (displays.some(({ type }) => type !== DisplayType.TEXT)) return [];
  return displays.flatMap((text) => {
    const record = { ...scene.record(text), isFill: true, layerTag: INK, layerColor: INK };
    const [copy] = buildDisplays(context, { displayJSONs: [record], createNewGroupTag: false });
    if (!copy) return [];
    // Takes off the text's own turn, scale and place, so the picture is in local coordinates;
    // lineOf puts them back through matrixIn.
    setTransformFromMatrix(copy, IDENTITY);
    const { width, height } = copy.getLocalBounds();
    const side = Math.min(width, height);
    // A shorter side of 50 gives a scale of 4. A side of 0 is left alone, as dividing by it would
    // give an infinite scale.
    if (side > 0 && side < LEAST_SIDE) copy.scale.set(LEAST_SIDE / side);
    const painted = (scene.canvasAction as Renderer).getDisplayRenderData?.(copy, 1, PADDING);
    // A long text may have been painted smaller to fit into one picture.
    const { imageData, imageDataScale: fit = 1 } = painted ?? {};
    // With a copy scaled by 4 and a fit of 0.5, the scale is 2 and the padding 5 pixels. If
    // nothing was painted, the entry is still returned, without imageData.
    const scale = { x: fit * copy.scale.x, y: fit * copy.scale.y };
    copy.destroy({ children: true });
    return [{ imageData, id: text.id, scale, padding: fit * PADDING }];
  });
}

export interface SingleLine extends Pick<TextPicture, 'id' | 'scale' | 'padding'> {
  path: string;
}

/** The fields that a line takes over from its text. */
const INHERITED = [
  'lockRatio',
  'layerTag',
  'layerColor',
  'visible',
  'enableFill',
  'enableTransform',
  'lockState',
  'visibleState',
  'originColor',
  'fillRule',
] as const;

function lineOf(text: Display, { path, scale, padding }: SingleLine, context: CanvasContext) {
  const fields = text as unknown as Record<string, unknown>;
  const own: DisplayPatch = Object.fromEntries(INHERITED.map((name) => [name, fields[name]]));
  const sourceId = text.isFill ? '' : text.id;
  const line = createDisplayFn(DisplayType.PATH, { ...own, dPath: path, sourceId });
  if (!line) return undefined;
  const { x, y } = text.getLocalBounds();
  // The order matters: padding is in picture pixels, so it goes before the scale is undone. With
  // padding 5 and scale 2, pixel 25 becomes 20, then 10, then x + 10 in the text.
  const toText = [translation(-padding, -padding), scaling(1 / scale.x, 1 / scale.y), translation(x, y)];
  setTransformFromMatrix(line, matrixOf(...toText, matrixIn(text, context.view)));
  return line;
}

/** Adds the lines that were found, each over its text. The lines of a group become a group. */
export function addSingleLines(context: CanvasContext, items: readonly SingleLine[]): Display[] {
  const { scene } = context;
  const units = new Map<string, Display[]>();
  for (const item of items) {
    const text = scene.find(item.id);
    // Skips an item whose text is no longer found or whose path is blank.
    const line = text && item.path.trim() ? lineOf(text, item, context) : undefined;
    if (!line) continue;
    // Ungrouped texts are keyed by their own id, so two lines for the same text also end up in one
    // group.
    const key = isGroupTag(text!.groupTag) ? text!.groupTag : text!.id;
    units.set(key, [...(units.get(key) ?? []), line]);
  }
  const lines = [...units.values()].flat();
  if (lines.length === 0) return [];
  const arrange = () => {
    putOnTop(context.scene, lines);
    return [...units.values()].flatMap((unit) => {
      if (unit.length < 2) return [];
      return createGroup(context, unit, { needRecord: false, autoSelected: false }) ?? [];
    });
  };
  replaceDisplays(context, 'add', { next: lines, arrange });
  return lines;
}
