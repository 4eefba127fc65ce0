import type { CSSProperties, PropType } from 'vue';

export type Numeric = number | string;
export const numericProp = [Number, String] as PropType<Numeric>;

/** Numbers and numeric texts are lengths in pixels. Other texts are returned unchanged. */
export function withUnit(value: Numeric | undefined): string | undefined {
  if (value === undefined || value === '') return undefined;
  return Number.isNaN(Number(value)) ? String(value) : `${value}px`;
}

/** Width and height from one length, or from a pair. */
export function sizeStyle(size: Numeric | Numeric[] | undefined): CSSProperties | undefined {
  if (size === undefined) return undefined;
  const [width, height] = Array.isArray(size) ? size : [size, size];
  return { width: withUnit(width), height: withUnit(height) };
}

export function zIndexStyle(zIndex: Numeric | undefined): CSSProperties {
  return zIndex === undefined || zIndex === '' ? {} : { zIndex: Number(zIndex) };
}
