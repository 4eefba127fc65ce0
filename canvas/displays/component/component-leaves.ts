import type { Container } from 'pixi.js';
import { uuid } from '@/common/ids';
import { isSameData } from '@/common/plain-data';
import type { TemplateItem } from '../../components/component-record';
import type { DisplayJSON, DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';
import type { Display } from '../display';
import { KGraphic } from '../k-graphic';
import { matrixIn } from '../transforms';
import type { KComponent } from './component-display';
import type { ComposedDisplay } from './composed-display';

/** What a part of a component knows about its origin. */
export type ComponentPart = Display & {
  /** The template's item from which the display was built. */
  tempId?: string;
  selectTempId?: string;
  getRoot?(): ComposedDisplay;
  relativeParentTransform?(): Container | undefined;
};

/** Sets only what differs, as this runs for every part at every step of a slider, and drawing takes long. */
export function applyChanges(display: Display, patch: DisplayPatch): void {
  const fields = display as unknown as Record<string, unknown>;
  const changes = Object.entries(patch).filter(
    ([name, value]) => value !== undefined && !isSameData(fields[name], value),
  );
  if (changes.length > 0) display.parseJSON(Object.fromEntries(changes));
}

/** Keeps the width of a leaf's stroke when the component is scaled. */
export function keepStrokes(leaf: ComponentPart, container: () => Container | undefined): void {
  leaf.relativeParentTransform = container;
  if (!(leaf instanceof KGraphic)) return;
  leaf.getRelativeTransform = () => {
    const around = container();
    leaf.updateLocalTransform();
    return around ? matrixIn(leaf, around) : leaf.localTransform;
  };
}

/**
 * Gives everything that was made from one item of the template the same process id, and with it the same settings. What
 * operations have made gets the id of the component around it.
 */
export function inheritProcessIds(
  leaf: ComponentPart,
  { initProcessId = true, initSourceId = true } = {},
): void {
  const root = leaf.getRoot?.() as KComponent | undefined;
  const item = root?.findTemplateItemById(leaf.tempId);
  // Copies made by an array are no items of the template, but have the process id of their original.
  const itemOf = (part: ComponentPart | null) =>
    part &&
    (root?.findTemplateItemById(part.tempId) ??
      (root?.getComponentProcessConfig(part.processId ?? '') ? part : undefined));
  let parent = leaf.parent as ComponentPart | null;
  const made = [leaf];
  // Operations may also have made whole components, which are no items of the template either.
  while (parent && parent !== root && !itemOf(parent)) {
    made.push(parent);
    parent = parent.parent as ComponentPart | null;
  }
  const around = itemOf(parent);
  const processOf = (source: Pick<TemplateItem, 'processId'>) => {
    source.processId ||= uuid();
    return source.processId;
  };
  if (initProcessId) {
    if (item) leaf.processId = processOf(item);
    else if (around && parent) {
      parent.processId = processOf(around);
      for (const part of made) part.processId = parent.processId;
    }
  }
  if (initSourceId && !item && around && parent?.sourceId) leaf.sourceId = parent.sourceId;
}

interface Recordable {
  toJSON(container: Container, options?: { texture?: boolean }): DisplayJSON;
}

/** Whether a leaf is visible whenever the component is. */
export const isShownIn = (leaf: Container, component: Container): boolean =>
  leaf === component || (leaf.visible && (!leaf.parent || isShownIn(leaf.parent, component)));

/** The record of a leaf as a display of its own, which looks the same in the container. */
export function leafRecord(
  leaf: Display,
  component: Display,
  container: Container,
  { releaseComponent = false, texture = false },
): DisplayJSON {
  const { lockState, groupTag } = component;
  const isShown = isShownIn(leaf, component);
  const { layerTag = component.layerTag, layerColor = component.layerColor } = leaf;
  const record: DisplayPatch = {
    ...(leaf as Recordable).toJSON(container, { texture }),
    ...{ visible: component.visible && isShown, lockState, groupTag, layerTag, layerColor },
  };
  if (releaseComponent) {
    const visibleState = component.visibleState && isShown;
    Object.assign(record, { rootComponentId: '', processId: '', visibleState });
  }
  if (leaf.type === DisplayType.RECT && record.scale) {
    // The record's width and height already include the scale, but the radius doesn't.
    record.radius = Number(record.radius) * record.scale.x;
    record.scale = { x: 1, y: 1 };
  }
  return record as DisplayJSON;
}
