import { WidgetBuilder } from '../form/widget-builder';
import type { WidgetRecord } from '../form/widget-props';

/** Rows of a settings page that belong together. */
export const card = (rows: WidgetRecord[], id?: string): WidgetRecord =>
  WidgetBuilder.Group(
    { ...(id && { id }), spaceProps: { direction: 'vertical' }, showDivider: true, isChildrenFill: true },
    rows,
  );
