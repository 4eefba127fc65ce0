import type { ValueOf } from '@/common/value-set';

/** The machine's codes for why it is not on its Wi-Fi. */
export const WifiErrorCode = {
  B2: '2',
  B4: '4',
  B5: '5',
  B6: '6',
  B11: '11',
  B12: '12',
  OTHER: 'other',
} as const;
export type WifiErrorCode = ValueOf<typeof WifiErrorCode>;

export const BindErrorCode = {
  B9000: '9000',
  B10011: '10011',
  B10012: '10012',
  B11000: '11000',
  B11001: '11001',
  B11002: '11002',
  B11004: '11004',
  OTHER: 'other',
  /** Older firmware gave no device id. */
  C1: 'C1',
  /** The cloud gave no bind code. */
  C2: 'C2',
  TIMEOUT: 'TIMEOUT',
} as const;
export type BindErrorCode = ValueOf<typeof BindErrorCode>;

/** The text for a machine that does not answer. */
export const NO_ANSWER = 'device.setting.req_timeout';

const textsOf = (prefix: string, codes: readonly string[]): Record<string, string> =>
  Object.fromEntries(codes.map((code) => [code, `${prefix}${code.toLowerCase()}`]));

export const wifiErrorMessages = textsOf('t7k_app.error_bind_wifi_b', ['2', '4', '5', '6', '11', '12']);

export const bindErrorMessages = {
  ...textsOf('t7k_app.error_bind_account_b', ['9000', '10011', '10012', '11000', '11001', '11002', '11004']),
  ...textsOf('t7k_app.error_bind_account_', ['C1', 'C2']),
};

export const wifiErrorText = (code: string) =>
  wifiErrorMessages[code] ?? 't7k_app.customer_service_assistance';

export const bindErrorText = (code: string) => bindErrorMessages[code] ?? 't7k_binding_timed_please';
