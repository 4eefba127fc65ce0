import type { FeedbackOptions } from './feedback/show-feedback-model';

// Popups for code outside of pages. They are loaded when they are first needed.

export async function showDeviceSelector(options?: object): Promise<void> {
  const selector = await import('./selector/show-device-selector');
  selector.showDeviceSelector(options);
}

export async function showFeedbackModel(options?: FeedbackOptions): Promise<void> {
  const feedback = await import('./feedback/show-feedback-model');
  feedback.showFeedbackModel(options);
}
