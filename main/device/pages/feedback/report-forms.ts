import type { FeedbackKind } from './feedback-data';

/** One of the three reports. Texts are message keys. */
export interface ReportForm {
  /** The issues to choose from. The last one asks for the user's own words. A form without issues has fewer fields. */
  issues: readonly string[];
}

const OTHER = 't7k_app.issues_please_specify';

export const FeedbackCustom: ReportForm = { issues: [] };

export const FeedbackConnect: ReportForm = {
  issues: [
    't7k_app.device_appears_gray',
    't7k_app.device_appears_green',
    't7k_app.device_appears_gray_1',
    't7k_app.device_appears_green_1',
    't7k_app.sometimes_succeeds_sometimes',
    't7k_app.complete_network_binding',
    OTHER,
  ],
};

export const FeedbackProcessing: ReportForm = {
  issues: [
    't7k_app.red_blue_not_coincide',
    't7k_app.photo_alignment_failed',
    't7k_app.photos_is_blurry',
    't7k_app.walking_is_not_implemented',
    't7k_app.issue_processing',
    OTHER,
  ],
};

export const reportForms: Record<FeedbackKind, ReportForm> = {
  feedback: FeedbackCustom,
  connect: FeedbackConnect,
  process: FeedbackProcessing,
};

/** What the user has entered. */
export interface ReportEntries {
  /** The number of the issue, from 1 on. */
  issue?: number;
  otherIssue: string;
  description: string;
  contact: string;
}

/** The text of the chosen issue, or the empty text. */
export function issueText(
  form: ReportForm,
  { issue, otherIssue }: ReportEntries,
  t: (key: string) => string,
) {
  if (!issue) return '';
  return issue === form.issues.length ? otherIssue.trim() : t(form.issues[issue - 1]!);
}

export interface ReportReadiness {
  hasMedia: boolean;
  isMediaStored: boolean;
  isMachineLogStored: boolean;
}

/** For a failure, support needs the issue and the machine's log. */
export function canSubmit(
  form: ReportForm,
  entries: ReportEntries,
  { hasMedia, isMediaStored, isMachineLogStored }: ReportReadiness,
): boolean {
  if (hasMedia && !isMediaStored) return false;
  if (form.issues.length) return isMachineLogStored && issueText(form, entries, (key) => key) !== '';
  return hasMedia || entries.description.trim() !== '' || entries.contact.trim() !== '';
}
