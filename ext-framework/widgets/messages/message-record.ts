import type { ExtMessageOptions } from '../../core/base/ext-ui';
import { translateMarkup } from '../translate';

/** A toast whose texts are message keys. The arguments are already translated. */
export type MessageRecord = Omit<ExtMessageOptions, 'args'> & { contentI18nArgs?: Record<string, unknown> };

export function messageMarkup({ contentI18nKey, contentI18nArgs, render }: MessageRecord): string {
  return translateMarkup(contentI18nKey || render?.textI18nKey, contentI18nArgs);
}
