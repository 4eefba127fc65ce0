import { mergeRecords } from '@/common/records';
import { DisplayType } from '../vocab/display-types';
import type { ComponentPatch, ComponentProps, TemplateItem } from './component-record';

const templateOf = (item: TemplateItem) => (item as ComponentPatch).template ?? [];

/** Finds an item by its id, also inside of components, depth first. */
export function findTemplateItemInArray(
  items: readonly TemplateItem[],
  id: string | undefined,
): TemplateItem | undefined {
  for (const item of items) {
    if (item.id === id) return item;
    const inner = item.type === DisplayType.COMPONENT && findTemplateItemInArray(templateOf(item), id);
    if (inner) return inner;
  }
  return undefined;
}

/** The props of all components in the records, including nested ones. Later ones win. */
export function collectTemplateProps(records: readonly TemplateItem[]): ComponentProps {
  const components = records.filter(({ type }) => type === DisplayType.COMPONENT);
  return mergeRecords(
    ...components.flatMap((component) => [component.props, collectTemplateProps(templateOf(component))]),
  ) as ComponentProps;
}
