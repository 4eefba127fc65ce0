import { HeadSelector, UvSku } from '../model/hardware';

export type HeadNumber = 1 | 2;
/** The names that the native screens use. */
export type GuideHead = `head${HeadNumber}`;

/** The heads that a printer has. */
export const headsOf = (sku: unknown): HeadNumber[] => (sku === UvSku.SINGLE_UV ? [1] : [1, 2]);

export const guideHeadsOf = (sku: unknown): GuideHead[] =>
  headsOf(sku).map((head): GuideHead => `head${head}`);

export const numberOf = (head: GuideHead): HeadNumber => (head === 'head1' ? 1 : 2);

/** An order is for a single head or for both. */
export function selectorOf(heads: readonly GuideHead[]): HeadSelector {
  const [only, ...others] = heads;
  return only && !others.length ? numberOf(only) : HeadSelector.ALL;
}
