import type { Logger } from '@/common/log';
import {
  type CommonErrorEntry,
  isCommonError,
  raiseCommonError,
} from '@/ext-framework/core/checks/common-error';

interface FailingStep {
  logger: Logger;
  /** The text that the log shows before the reason. */
  line: string;
  error: CommonErrorEntry;
  /** Failures that have a code of their own keep it. */
  keepsCodes?: boolean;
}

/** Gives every failure of the step the same code, and logs the reason. */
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
