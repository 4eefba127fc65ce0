import type { defaultTextStyle } from '../vocab/defaults';

type Widened<T> = {
  -readonly [K in keyof T]: T[K] extends string ? string : T[K] extends number ? number : boolean;
};

/** Spacings are in tenths of the font size. The size is in points. */
export type TextStyle = Widened<typeof defaultTextStyle>;

/** The fields that identify a font. */
export type FontName = Pick<TextStyle, 'fontFamily' | 'fontSubfamily' | 'fontSource'>;
