import type { ComposedDisplay } from '../displays/component/composed-display';
import type { Display } from '../displays/display';
import type { LayerEntry, LayerMap } from './tables';

/** The names of the layers that a host offers; it translates what stands in braces. */
const layerColorNames: Record<string, string> = {
  '#fe0002': '{Red}',
  '#ff7f56': '{Orange}',
  '#e1c000': '{Yellow}',
  '#00c715': '{Green}',
  '#00befe': '{Cyan}',
  '#2366ff': '{Blue}',
  '#a958ff': '{Purple}',
  '#000000': '{Black}',
};

export const nextLayerOrder = (layers: LayerMap) =>
  Object.values(layers).reduce((highest, { order }) => Math.max(highest, order), 0) + 1;

export function createLayer(tag: string, order: number, names: Record<string, string>): LayerEntry {
  return { name: names[tag] ?? layerColorNames[tag], order, visible: true };
}

/** The layers of the displays, and of the parts of components, which may lie on others. */
export function layerTagsOf(displays: readonly Display[]): Set<string | undefined> {
  const tags = new Set<string | undefined>();
  for (const display of displays as (Display & Partial<Pick<ComposedDisplay, 'getFlattenDisplay'>>)[]) {
    tags.add(display.layerTag);
    for (const part of display.getFlattenDisplay?.() ?? []) tags.add(part.layerTag);
  }
  return tags;
}

/** The table of layers for these tags: existing layers stay as they are, all new ones get the same order above them. */
export function rebuildLayers(
  layers: LayerMap,
  tags: Iterable<string | undefined>,
  create: (tag: string, order: number) => LayerEntry,
): LayerMap {
  const order = nextLayerOrder(layers);
  const rebuilt: LayerMap = {};
  for (const tag of tags) if (tag) rebuilt[tag] ??= layers[tag] ?? create(tag, order);
  return rebuilt;
}
