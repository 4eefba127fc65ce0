import { createTaggedLogger, type Logger } from '@/common/log';

const PREFIX = '[device]';

/** The host's logger, for code without its own. */
export const logger = createTaggedLogger(PREFIX);

/** A logger whose lines begin with "[device]" and the tag. If the tag is a function, it is called for every line. */
export function createLogger(tag: string | (() => string)): Logger {
  return createTaggedLogger(typeof tag === 'function' ? () => PREFIX + tag() : PREFIX + tag);
}
