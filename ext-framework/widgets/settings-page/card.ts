import { WidgetBuilder } from '../form/widget-builder';
import type { WidgetRecord } from '../form/widget-props';

/** A card with rows that belong together. */
export const card = (rows: WidgetRecord[], id?: string): WidgetRecord =>
  WidgetBuilder.Group(
    { ...(id && { id }), spaceProps: { direction: 'vertical' }, showDivider: true, isChildrenFill: true },
    rows,
  );
