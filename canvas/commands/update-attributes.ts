import { pickFields } from '@/common/plain-data';
import type { PlainRecord } from '@/common/records';
import { applyDisplayJSON } from '../core/apply-display';
import type { CanvasContext } from '../core/canvas-context';
import type { DisplayQueryOptions } from '../core/canvas-options';
import { completeLateText } from '../core/late-text';
import { createLayer, layerTagsOf, rebuildLayers } from '../core/layers';
import { type DisplayQuery, resolveDisplays } from '../core/resolve-displays';
import type { LayerMap } from '../core/tables';
import type { Display } from '../displays/display';
import type { Transformed } from '../displays/display-tree';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { DisplayEvent } from '../vocab/events';
import { refreshLockStyle } from './layer-states';
import { notifyTextChange } from './text-notices';
import { moveDisplays, resizeDisplays, rotateDisplays } from './transform-units';

/** Any part of a record. Size and place are those of the unit's box. */
export type Attributes = DisplayPatch & {
  layerAttributes?: { layerTag?: string; name?: string; orderData?: LayerMap; visible?: boolean };
  /** The texts that are moved so that their anchor stays in place, though their width has changed. */
  textsFixupAnchor?: DisplayQuery;
  base64?: string;
  isFill?: boolean;
};

export interface UpdateOptions {
  displayObjectsQuery?: DisplayQuery;
  queryOptions?: DisplayQueryOptions;
  needEmit?: boolean;
  needRecordOperationLog?: boolean;
  isApply?: boolean;
  action?: unknown;
  displaysAsGroup?: boolean;
  /** Parts that are filled differently from their component stay as they are. */
  keepsOddParts?: boolean;
}

/** Members that only some displays have. */
type Updated = Transformed & {
  applyTextAnchorFixup?(): void;
  /** The component that the display is a part of. */
  getRoot?():
    | (Display & {
        setComponentProcessConfig(processId: string, record: DisplayPatch): void;
        setPartsConfig(record: DisplayPatch, isOdd?: (part: Display) => boolean): void;
        gatherParts(): void;
      })
    | undefined;
};

/** The component that a part belongs to, or the display itself. */
export const rootOf = (display: Updated): Display => display.getRoot?.() ?? display;

/** A panel may read an emptied field as NaN, which would move the displays out of the world. */
const isNumber = (value: unknown): value is number => Number.isFinite(value);

/** Sets attributes of displays for a panel of the host or for an extension. Returns the displays that changed. */
export function updateDisplays(
  context: CanvasContext,
  attributes: Attributes,
  options: UpdateOptions = {},
): Display[] | null {
  const { displayObjectsQuery = 'selected', queryOptions, isApply = true, action = null } = options;
  const displays = resolveDisplays(context, displayObjectsQuery, queryOptions);
  let changed = displays;
  const change = {
    type: 'update' as const,
    displays: () => changed,
    attributes,
    options: { isApply, action },
    needEmit: options.needEmit,
    needRecord: options.needRecordOperationLog,
    effectData: { texture: !!attributes.base64 },
    commit: { isApply },
  };
  context.changes.run(change, () => {
    const finishNotices = notifyTextChange(context, displays, attributes, isApply);
    if (attributes.layerAttributes) updateLayer(context, displays, attributes.layerAttributes);
    if (displays.length === 0) return;
    placeUnits(context, displays, attributes, options);
    changed = setAttributes(context, displays, attributes, options);
    if (attributes.enableTransform !== undefined) refreshLockStyle(context);
    if (attributes.textsFixupAnchor) applyTextAnchorFixup(context, attributes.textsFixupAnchor);
    if (attributes.layerTag !== undefined || attributes.layerColor !== undefined)
      followLayers(context, displays);
    finishNotices(changed);
  });
  return displays.length === 0 ? null : changed;
}

/** Moves the texts so that their anchor stays in place, though their width has changed. */
export function applyTextAnchorFixup(context: CanvasContext, query: DisplayQuery): void {
  for (const text of resolveDisplays(context, query) as Updated[]) text.applyTextAnchorFixup?.();
}

function updateLayer(
  { scene }: CanvasContext,
  displays: Display[],
  { layerTag, name, orderData, visible }: NonNullable<Attributes['layerAttributes']>,
): void {
  scene.layerMap = { ...(orderData ?? scene.layerMap) };
  const layer = layerTag === undefined ? undefined : scene.layerMap[layerTag];
  if (layer && !orderData) {
    scene.layerMap[layerTag!] = { ...layer, name: name ?? layer.name, visible: visible ?? layer.visible };
    if (name !== undefined) scene.layerNames[layerTag!] = name;
  }
  if (visible !== undefined) scene.refreshAttributes(displays);
}

/** Size first, then place, then angle: each step starts from the result of the one before. */
function placeUnits(
  { view }: CanvasContext,
  displays: Display[],
  { width, height, x, y, angle }: DisplayPatch,
  { displaysAsGroup }: UpdateOptions,
): void {
  const number = (value: unknown) => (isNumber(value) ? value : undefined);
  const size = { width: number(width), height: number(height) };
  resizeDisplays(view, displays, { ...size, displaysAsGroup });
  moveDisplays(view, displays, { x: number(x), y: number(y), displaysAsGroup });
  if (isNumber(angle)) rotateDisplays(displays, { angle, pivot: 'center', displaysAsGroup });

  let kind = isNumber(x) || isNumber(y) ? 'translate' : undefined;
  if (isNumber(angle)) kind = 'rotate';
  if (isNumber(width) || isNumber(height)) kind = 'scale';
  if (!kind) return;
  for (const display of displays as Updated[]) {
    // As after resizing by hand: the corners of a rectangle keep their radius.
    if (kind === 'scale') display.transformUpdate?.();
    display.transformCommit?.(kind);
  }
}

function setAttributes(
  context: CanvasContext,
  displays: Updated[],
  attributes: Attributes,
  options: UpdateOptions,
): Display[] {
  const { width, height, x, y, angle, textsFixupAnchor, layerAttributes, ...plain } = attributes;
  for (const display of displays) {
    if (plain.base64 && display.type === DisplayType.BITMAP) {
      // The picture's size is known only after its texture is loaded.
      display.once(DisplayEvent.TEXTURE_UPDATED, () => completeLateText(context, display));
    }
  }
  const { isFillChanged, displaysChanged } = updateDisplayProcessParams(context, displays, plain, options);
  if (!isFillChanged) for (const display of displays) applyDisplayJSON(display, plain, context.view);
  keepLayersAndHeights(displays, plain);
  return displaysChanged;
}

/**
 * Notes the parts' layers and heights in their component, which would lose them whenever it makes its parts anew. The height
 * is where the material lies below a part; a laser uses heights only if every part has one.
 */
export function keepLayersAndHeights(displays: readonly Updated[], attributes: Attributes): void {
  const layer = pickFields(attributes, ['layerTag', 'layerColor']);
  const height = pickFields((attributes.stroke as PlainRecord) ?? {}, ['customZ']);
  const hasLayer = Object.keys(layer).length > 0;
  const raised = Object.keys(height).length > 0 && { stroke: height };
  if (!hasLayer && !raised) return;
  for (const display of displays) {
    const root = display.getRoot?.();
    if (root !== display) root?.setComponentProcessConfig(display.processId!, { ...layer, ...raised });
    else {
      if (hasLayer) root.gatherParts();
      if (raised) root.setPartsConfig(raised);
    }
  }
}

const FILL_FIELDS = ['isFill', 'lineColor', 'fillColor'] as const;

/**
 * Sets whether displays, or all parts of a component, are filled. Returns what has changed; for a part this is its
 * component.
 */
export function updateDisplayProcessParams(
  { view }: CanvasContext,
  displays: Updated[],
  attributes: Attributes,
  { keepsOddParts }: UpdateOptions = {},
): { isFillChanged: boolean; displaysChanged: Display[] } {
  if (attributes.isFill === undefined) return { isFillChanged: false, displaysChanged: displays };
  const changed = new Set<Display>();
  for (const display of displays) {
    const { isFill } = display;
    const isOdd = (part: Display) => Boolean(keepsOddParts) && part.isFill !== isFill;
    applyDisplayJSON(display, attributes, view);
    const root = display.getRoot?.();
    // Noted in the component, as it makes its parts anew.
    if (root === display) root.setPartsConfig(pickFields(attributes, FILL_FIELDS), isOdd);
    else root?.setComponentProcessConfig(display.processId!, attributes);
    changed.add(root ?? display);
  }
  return { isFillChanged: true, displaysChanged: [...changed] };
}

/** Removes layers that no display uses any more, and adds new ones. */
function followLayers({ scene }: CanvasContext, displays: Display[]): void {
  scene.layerMap = rebuildLayers(scene.layerMap, layerTagsOf(scene.all()), (tag, order) =>
    createLayer(tag, order, scene.layerNames),
  );
  scene.refreshAttributes(displays);
}
