import type { Box } from '@/gcode/job/types';

export interface SvgPath {
  pathData: string;
  fillRule: string;
}

/** What the kit takes from an element's document. */
export interface SvgDocument {
  /** The part of the canvas that the document shows, in mm. */
  box: Box;
  /** Its own size, for images in pixels. */
  width: number;
  height: number;
  paths: SvgPath[];
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

const plainText = (text: string) => text.replace(/&(\w+);/g, (entity, name) => ENTITIES[name] ?? entity);

function attributesOf(tag: string): Partial<Record<string, string>> {
  const pairs = [...tag.matchAll(/([\w-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g)];
  return Object.fromEntries(pairs.map(([, name, double, single]) => [name, plainText(double ?? single!)]));
}

/** Reads documents that consist of path elements; anything else in them is passed over. */
export function readSvg(text: string): SvgDocument {
  const root = attributesOf(/<svg\b[^>]*>/.exec(text)?.[0] ?? '');
  const [x, y, width, height] = (root.viewBox ?? '').split(/[\s,]+/).map(Number);
  if (height === undefined) throw new Error('an SVG document without a view box');
  const tags = text.match(/<path\b[^>]*>/g) ?? [];
  return {
    box: { x: x!, y: y!, width: width!, height },
    width: Number.parseFloat(root.width ?? '') || width!,
    height: Number.parseFloat(root.height ?? '') || height,
    paths: tags
      .map(attributesOf)
      .map(({ d = '', 'fill-rule': fillRule = 'nonzero' }) => ({ pathData: d, fillRule })),
  };
}
