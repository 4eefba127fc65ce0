/*
 * Builds a table of sample components from a few small helpers. A sample holds `props` with their
 * start values, a `template` of items to draw, and `operations` with parameters; `Box` and `Code`
 * have no template and leave the drawing to their operations. A text such as `{{width}}` refers to
 * the prop of that name, so renaming a prop means changing each place that names it. Templates
 * nest: an inner `COMPONENT` has items or operations of its own, as the star that `Stars` repeats
 * in columns and rows.
 */
import type { ComponentPatch, ComponentProp, TemplateItem } from '@/canvas/components/component-record';

/**
 * The start value comes first, then the range: `number(3, 1, 6, 0.5)` starts at 3 and goes from 1
 * to 6 in halves. The start value has to lie within the range.
 */
const number = (value: number, min: number, max: number, step = 1): ComponentProp => ({
  value,
  type: 'number',
  min,
  max,
  step,
});
/**
 * `Key ring` hands these on as `show`, one for each of its two holes.
 */
const choice = (value: boolean): ComponentProp => ({ value, type: 'boolean' });

/**
 * Shared by `Tag` and `Key ring`, which both must have the props `text` and `size`. They hold this
 * same object, not a copy, so a change to it reaches both.
 */
const TEXT = {
  type: 'TEXT',
  id: 'name',
  text: '{{text}}',
  offsetX: 0,
  offsetY: 0,
  isFill: true,
  style: {
    fontFamily: 'Noto Sans',
    fontSubfamily: 'Bold',
    fontSize: '{{size}}',
    align: 'left',
    isWeld: false,
  },
};

/**
 * `content` is spread last, so a sample can replace the defaults: `Stars` moves itself to 60, 60.
 * The copy is shallow, and nested items stay shared.
 */
const component = (content: Partial<ComponentPatch>): ComponentPatch => ({
  type: 'COMPONENT',
  offsetX: 140,
  offsetY: 140,
  ...content,
});

/**
 * Needs the props `width` and `height`. It has no `id`, so whoever uses it adds one. `Tag` uses it
 * as its visible plate, as the area for the label, and, with `offsetY` 3 and the height of the
 * hole, as a strip in which the hole is placed.
 */
const PLATE = { type: 'RECT', offsetX: 0, offsetY: 0, width: '{{width}}', height: '{{height}}' };
/**
 * Width and height name the same prop, which keeps it round. Here `hole` is the full width, 5 at
 * the start, while `Key ring` passes its own `hole` as `holeRadius`.
 */
const HOLE = { type: 'CIRCLE', id: 'hole', offsetX: 0, offsetY: 0, width: '{{hole}}', height: '{{hole}}' };

/** Puts the item into the middle of an invisible area, and keeps it from being larger than that. */
const within = (id: string, item: TemplateItem, area: TemplateItem): TemplateItem => ({
  ...{ type: 'COMPONENT', id, offsetX: 0, offsetY: 0 },
  template: [item, { ...area, id: `${id}-area` }],
  operations: [{ key: 'fitWithinBox' }],
});

/** By the name of what they draw. The last one uses a parameter that is never set. */
export const COMPONENT_SAMPLES: Record<string, ComponentPatch> = {
  Box: component({
    props: {
      width: number(60, 20, 120),
      depth: number(40, 20, 100),
      height: number(30, 15, 80),
      materialThickness: number(3, 1, 6, 0.5),
      tabWidth: number(8, 3, 20),
    },
    operations: [
      {
        key: 'closedBox',
        params: {
          ...{ width: '{{width}}', depth: '{{depth}}', height: '{{height}}', kerf: 0.1 },
          ...{ materialThickness: '{{materialThickness}}', tabWidth: '{{tabWidth}}', sizeBy: 'outer' },
        },
      },
    ],
  }),
  Tag: component({
    props: {
      text: { value: 'Zoë' },
      size: number(48, 20, 120),
      width: number(60, 20, 120),
      height: number(40, 20, 80),
      radius: number(6, 0, 20),
      hole: number(5, 2, 12),
    },
    template: [
      { ...PLATE, id: 'plate', radius: '{{radius}}' },
      within('label', TEXT, PLATE),
      within('hanger', HOLE, { ...PLATE, offsetY: 3, height: '{{hole}}' }),
    ],
  }),
  'Key ring': component({
    props: {
      text: { value: 'HELLO' },
      size: number(72, 30, 150),
      hole: number(8, 4, 16, 0.5),
      left: choice(true),
      right: choice(true),
    },
    template: [{ type: 'COMPONENT', id: 'shape', offsetX: 0, offsetY: 0, template: [TEXT] }],
    operations: [
      {
        key: 'generateVectorTopHoles',
        params: {
          leftHoleParams: { holeRadius: '{{hole}}', show: '{{left}}' },
          rightHoleParams: { holeRadius: '{{hole}}', show: '{{right}}' },
        },
      },
    ],
  }),
  Stars: component({
    offsetX: 60,
    offsetY: 60,
    props: {
      corners: number(5, 3, 12),
      depth: number(0.4, 0.1, 0.9, 0.05),
      columns: number(4, 1, 12),
      rows: number(3, 1, 12),
    },
    template: [
      {
        ...{ type: 'COMPONENT', id: 'star', offsetX: 0, offsetY: 0, width: 20, height: 20 },
        operations: [
          { key: 'star', params: { count: '{{corners}}', innerScale: '{{depth}}' } },
          { key: 'fitToParent' },
        ],
      },
    ],
    operations: [
      { key: 'linearArray', params: { colNum: '{{columns}}', rowNum: '{{rows}}', colSpace: 3, rowSpace: 3 } },
    ],
  }),
  Flower: component({
    props: { petals: number(8, 2, 24), length: number(30, 10, 60) },
    template: [{ type: 'CIRCLE', id: 'petal', offsetX: 5, offsetY: -5, width: '{{length}}', height: 10 }],
    operations: [{ key: 'radialArray', params: { copies: '{{petals}}', step: 45, rotateSelf: true } }],
  }),
  Code: component({
    width: 40,
    height: 40,
    props: { text: { value: 'https://example.com' } },
    operations: [{ key: 'QRCode', params: { text: '{{text}}' } }, { key: 'fitToParent' }],
  }),
  Broken: component({
    props: { width: number(40, 10, 80) },
    template: [{ type: 'RECT', id: 'plate', offsetX: 0, offsetY: 0, width: '{{width}}', height: 20 }],
    operations: [
      { key: 'star', params: { count: '{{corners}}', innerScale: 0.5 } },
      { key: 'createBoundingContainer', params: { padding: 3 } },
    ],
  }),
};
