/** The kind of report, in the words that the support service expects. */
export const FeedbackEventType = { feedback: '快速上报', connect: '连接失败', process: '加工失败' } as const;
export type FeedbackKind = keyof typeof FeedbackEventType;

/**
 * A report in the support service's format. Files are stored in the object store, and the report contains their addresses.
 */
export interface FeedbackData {
  enterpriseId: number;
  storeId: number;
  appVersion: string;
  appLogUrl?: string;
  deviceCode?: string;
  deviceSN?: string;
  firmwareVersion?: string;
  firmwareLogUrl?: string;
  eventType: string;
  /** The page on which the problem arose. */
  errorPage?: string;
  /** The chosen issue in the user's language, or the user's own words. */
  feedBackExperience?: string;
  feedBackMedias?: string[];
  feedBack?: string;
  contact?: string;
}

/** Lists all fields from the start, so that the report always has this order. */
export const emptyFeedbackData = (): FeedbackData => ({
  enterpriseId: 0,
  storeId: 0,
  appVersion: '',
  appLogUrl: '',
  deviceCode: undefined,
  deviceSN: undefined,
  firmwareVersion: undefined,
  firmwareLogUrl: undefined,
  eventType: '',
  errorPage: undefined,
  feedBackExperience: undefined,
  feedBackMedias: undefined,
  feedBack: undefined,
  contact: undefined,
});

const isEmpty = (value: unknown) =>
  value === '' || value === undefined || value === null || (Array.isArray(value) && value.length === 0);

/** Sets empty fields to undefined. */
export function withoutEmptyFields(fields: Partial<FeedbackData>): Partial<FeedbackData> {
  const entries = Object.entries(fields).map(([name, value]) => [name, isEmpty(value) ? undefined : value]);
  return Object.fromEntries(entries);
}
