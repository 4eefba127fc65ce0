import type { FeedbackOptions } from './feedback/show-feedback-model';

// Popups that code without a page opens; they are loaded when somebody asks for them.

export async function showDeviceSelector(options?: object): Promise<void> {
  const selector = await import('./selector/show-device-selector');
  selector.showDeviceSelector(options);
}

export async function showFeedbackModel(options?: FeedbackOptions): Promise<void> {
  const feedback = await import('./feedback/show-feedback-model');
  feedback.showFeedbackModel(options);
}
