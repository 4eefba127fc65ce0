import { translate } from '../translate';
import type { LabelProps } from './widget-props';

/** The title with prefix and suffix, such as "Brightness(%)". */
export function titleOf(
  label: LabelProps | undefined,
  { prefix, suffix }: { prefix?: string | null; suffix?: string | null },
): string {
  const title = translate(String(label?.title ?? ''));
  return `${title}${prefix ?? ''}${suffix ? `(${suffix})` : ''}`;
}
