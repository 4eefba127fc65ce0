import type { Logger } from '@/common/log';
import {
  type CommonErrorEntry,
  isCommonError,
  raiseCommonError,
} from '@/ext-framework/core/checks/common-error';

interface FailingStep {
  logger: Logger;
  /** What the log says before the reason. */
  line: string;
  error: CommonErrorEntry;
  /** Failures that say by a code of their own what was the matter stay as they are. */
  keepsCodes?: boolean;
}

/** Has every failure of the step end with its code; the reason stands in the log. */
export async function failAs<T>(
  { logger, line, error: entry, keepsCodes }: FailingStep,
  run: () => Promise<T>,
): Promise<T> {
  try {
    return await run();
  } catch (error) {
    logger.error(line, error);
    if (keepsCodes && isCommonError(error)) throw error;
    raiseCommonError(entry);
  }
}
