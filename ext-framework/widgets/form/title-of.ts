import { translate } from '../translate';
import type { LabelProps } from './widget-props';

/** The title with what is added to it: "Brightness(%)". */
export function titleOf(
  label: LabelProps | undefined,
  { prefix, suffix }: { prefix?: string | null; suffix?: string | null },
): string {
  const title = translate(String(label?.title ?? ''));
  return `${title}${prefix ?? ''}${suffix ? `(${suffix})` : ''}`;
}
