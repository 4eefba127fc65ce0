import type { defaultTextStyle } from '../vocab/defaults';

type Widened<T> = {
  -readonly [K in keyof T]: T[K] extends string ? string : T[K] extends number ? number : boolean;
};

/** Spacings are tenths of the font size, the size itself is in points. */
export type TextStyle = Widened<typeof defaultTextStyle>;

/** What a font is found by. */
export type FontName = Pick<TextStyle, 'fontFamily' | 'fontSubfamily' | 'fontSource'>;
