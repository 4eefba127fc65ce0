import { nameSet, type ValueOf } from '@/common/value-set';

/** The kind of a display: the `type` of its record and its key in the display factory. */
export const DisplayType = nameSet(
  'CIRCLE',
  'RECT',
  'REGULAR_POLYGON',
  'STAR',
  'TEXT',
  'PATH',
  'LINE',
  'PEN',
  'COMPONENT',
  'BITMAP',
  'POLYGON',
  // Node markers of the vector editor. They are never saved, and the factory can't make them.
  'ANCHOR_POINT',
  'CONTROL_POINT',
);
export type DisplayType = ValueOf<typeof DisplayType>;

/** "laser" draws displays in the colour of their layer, "print" with their own fill and stroke. */
export const ViewType = { LASER: 'laser', PRINT: 'print' } as const;
export type ViewType = ValueOf<typeof ViewType>;

/** Whether a display can be hit only where it is painted, or everywhere inside of its outline. */
export const PointEventsMode = { VISIBLE_PAINTED: 'visiblePainted', ALL: 'all' } as const;
export type PointEventsMode = ValueOf<typeof PointEventsMode>;

/** Patterns and images are drawn and exported as plain colours. */
export const PaintType = {
  COLOR: 'color',
  GRADIENT: 'gradient',
  PATTERN: 'pattern',
  IMAGE: 'image',
} as const;
export type PaintType = ValueOf<typeof PaintType>;

export const GradientType = { LINEAR: 'linear', RADIAL: 'radial' } as const;
export type GradientType = ValueOf<typeof GradientType>;
