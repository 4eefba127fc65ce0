import type { Logger } from '@/common/log';
import {
  type CommonErrorEntry,
  isCommonError,
  raiseCommonError,
} from '@/ext-framework/core/checks/common-error';

interface FailingStep {
  logger: Logger;
  /** For the log. */
  step: string;
  error: CommonErrorEntry;
  /** Failures that say by a code of their own what was the matter stay as they are. */
  keepsCodes?: boolean;
}

/** Has every failure of the step end with its code; the reason stands in the log. */
export async function failAs<T>(
  { logger, step, error: entry, keepsCodes }: FailingStep,
  run: () => Promise<T>,
): Promise<T> {
  try {
    return await run();
  } catch (error) {
    logger.error(`${step} error:`, error);
    if (keepsCodes && isCommonError(error)) throw error;
    raiseCommonError(entry);
  }
}
