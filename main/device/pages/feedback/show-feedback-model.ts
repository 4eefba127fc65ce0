/*
 * Opens the feedback popup within the running application. The caller gets no promise: the work is
 * done in an asynchronous function, whose failures end in the log.
 */
import { failureRecord } from '@/common/failure-text';
import { createLogger } from '@/main/bridge/logger';
import { appManager } from '@/main/shell/app/app-manager';
import { mountPopup } from '@/ui/foundation/mount-popup';
import type { FeedbackKind } from './feedback-data';

const logger = createLogger('[Feedback]');

export interface FeedbackOptions {
  checkType?: FeedbackKind;
  /** The page on which the problem arose. */
  errorPage?: string;
  submitSuccessCb?: (result: 'success') => void;
}

/** Lets the user report a problem to support. */
export function showFeedbackModel(options: FeedbackOptions = {}): void {
  open(options).catch((error) => logger.error('the report could not be opened', failureRecord(error)));
}

/**
 * The callback is taken out of the options because the component gets it as the listener
 * onSubmitSuccess; the other options pass through as props.
 */
async function open({ submitSuccessCb, ...props }: FeedbackOptions): Promise<void> {
  const { appContext } = appManager;
  if (!appContext) throw new Error('the application is not mounted');
  // Loaded only when a report is opened, so a failed load also ends as a logged error.
  const { default: FeedbackModel } = await import('./FeedbackModel.vue');
  mountPopup(
    FeedbackModel,
    { show: true, ...props, onSubmitSuccess: submitSuccessCb },
    { appContext, containerId: 'feedback-mount-node', removeAfter: 1000 },
  );
}
