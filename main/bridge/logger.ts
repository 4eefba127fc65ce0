import { createTaggedLogger, type Logger } from '@/common/log';

const PREFIX = '[device]';

/** The host's logger, for lines that belong to no module of their own. */
export const logger = createTaggedLogger(PREFIX);

/** A logger whose lines begin with "[device]" and the tag; a function is asked at every line. */
export function createLogger(tag: string | (() => string)): Logger {
  return createTaggedLogger(typeof tag === 'function' ? () => PREFIX + tag() : PREFIX + tag);
}
