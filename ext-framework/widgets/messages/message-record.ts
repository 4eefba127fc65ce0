import type { ExtMessageOptions } from '../../core/base/ext-ui';
import { translateMarkup } from '../translate';

/** A toast by message keys; the arguments are translated already. */
export type MessageRecord = Omit<ExtMessageOptions, 'args'> & { contentI18nArgs?: Record<string, unknown> };

export function messageMarkup({ contentI18nKey, contentI18nArgs, render }: MessageRecord): string {
  return translateMarkup(contentI18nKey || render?.textI18nKey, contentI18nArgs);
}
