/** What kind of report it is. The support service takes the values as they are. */
export const FeedbackEventType = { feedback: '快速上报', connect: '连接失败', process: '加工失败' } as const;
export type FeedbackKind = keyof typeof FeedbackEventType;

/** A report as the support service takes it: files lie in the object store, and their addresses stand here. */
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
  /** The issue in the user's language, or in the user's words. */
  feedBackExperience?: string;
  feedBackMedias?: string[];
  feedBack?: string;
  contact?: string;
}

/** All fields have their place from the start: whatever is filled in first, the report keeps this order. */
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

/** What has nothing to say becomes absent. */
export function withoutEmptyFields(fields: Partial<FeedbackData>): Partial<FeedbackData> {
  const entries = Object.entries(fields).map(([name, value]) => [name, isEmpty(value) ? undefined : value]);
  return Object.fromEntries(entries);
}
