/**
 * Names the two canvas fill rules, as values and as a type.
 */
export const FillRule = { NONZERO: 'nonzero', EVENODD: 'evenodd' } as const;
export type FillRule = (typeof FillRule)[keyof typeof FillRule];
