import { Cell, CellGroup, Divider } from '@ovd/ui';
import { type Component, defineComponent, h, unref, type VNode } from 'vue';
import type { CommonWidgetProps, WidgetRecord } from './widget-props';
import './form.css';

export type WidgetDescription = CommonWidgetProps & Record<string, unknown>;

/**
 * The same key gives the same component. When a list is built again, the widgets stay mounted, with their open popups and
 * unsaved entries.
 */
const widgetCache = new Map<string, Component>();

export function clearWidgetCache(): void {
  widgetCache.clear();
}

const isHidden = (record: WidgetRecord) => unref(record.props.hidden) === true;

/** A hidden child keeps its cell, so that the others stay in theirs. */
function renderChildren(children: WidgetRecord[], hasDividers: boolean): VNode[] {
  const lastShown = children.findLastIndex((child) => !isHidden(child));
  return children.flatMap((child, index) => {
    const key = `${child.props.componentName}:${child.props.id ?? index}`;
    const cell = h(Cell, { key, class: 'x-form-item', clickable: false }, () => h(child.cmp, child.props));
    const hasDivider = hasDividers && !isHidden(child) && index < lastShown;
    return hasDivider
      ? [cell, h(Divider, { key: `${key}-divider`, thickness: 'normal', width: '92%' })]
      : [cell];
  });
}

/** Puts a widget into the cell of its card or row. */
function defineWrapper(kind: string, widget: Component): Component {
  return defineComponent({
    name: kind,
    inheritAttrs: false,
    setup(_, { attrs }) {
      return () => {
        const entries = Object.entries(attrs).map(([name, value]) => [name, unref(value)]);
        const description = Object.fromEntries(entries) as WidgetDescription;
        const { hidden, children, nested, showDivider, isChildrenFill, ...settings } = description;
        if (hidden === true) return undefined;
        const items = children as WidgetRecord[] | undefined;
        const content = h(
          widget,
          settings,
          items && { default: () => renderChildren(items, showDivider === true) },
        );
        if (nested) {
          const frame = {
            title: settings.title as string | undefined,
            inset: true,
            class: ['x-form-container', { 'ovd-cell-value-fill': isChildrenFill }],
          };
          return h(CellGroup, frame, () =>
            h(Cell, { class: 'x-form-item', clickable: false }, () => content),
          );
        }
        const divider = showDivider
          ? h(Divider, { thickness: 'hairline', class: 'x-form-divider' })
          : undefined;
        return h('div', { class: 'x-form-container' }, [content, divider]);
      };
    },
  });
}

/** Creates the record of a widget. Without an id, the title identifies the widget. The id is written into `props`. */
export function createWidget(
  widget: Component,
  props: WidgetDescription,
  children?: WidgetRecord[],
): WidgetRecord {
  const kind = String(props.componentName ?? widget.name);
  let key = '';
  if (!props.disabledCache) {
    props.id = String(props.id || props.title || props.labelProps?.title || '');
    if (props.id) key = `${kind}:${props.id}`;
    else console.warn('createWidget cacheKey is not defined', kind, props, children);
  }
  const cmp = widgetCache.get(key) ?? defineWrapper(kind, widget);
  if (key) widgetCache.set(key, cmp);
  return { cmp, props: { ...props, children } };
}
