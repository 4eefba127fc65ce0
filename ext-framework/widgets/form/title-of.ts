import { translate } from '../translate';
import type { LabelProps } from './widget-props';

/** The title with what is added to it: "Brightness(%)". */
export function titleOf(label: LabelProps | undefined, { prefix = '', suffix = '' }): string {
  const title = translate(String(label?.title ?? ''));
  return `${title}${prefix}${suffix && `(${suffix})`}`;
}
