/** What the sign-in form can say is wrong: message keys. */
export const LoginErrorKey = {
  IGNORE: 'error_code.ignore',
  INFORMATION_OUT: 'error_code.information_out',
  EXPIRED: 'error_code.expired',
  AUTHORITY: 'error_code.authority',
  NETWORK: 'error_code.network',
  NETWORK_TIMEOUT: 'error_code.network_timeout',
  SYSTEM: 'error_code.system',
  HAS_ACCOUNT: 'error_code.has_account',
  RESTRICTED: 'error_code.restricted',
  INVALID_EMAIL: 'error_code.invalid_email',
  NO_ACCOUNT: 'error_code.no_account',
  INCORRECT_CODE: 'error_code.incorrect_code',
  INCORRECT_ACCOUNT: 'error_code.incorrect_account',
  INCORRECT_PASSWORD: 'error_code.incorrect_password',
  EMAIL_HAS_TAKEN: 'error_code.email_has_taken',
  EMAIL_HAS_CONNECTED: 'error_code.email_has_connected',
  INVALID_REDEMPTION_CODE: 'error_code.invalid_redemption_code',
  EXPIRED_REDEMPTION_CODE: 'error_code.expired_redemption_code',
  USED_REDEMPTION_CODE: 'error_code.used_redemption_code',
  IP_BAN: 'error_code.ip_ban',
  ACCOUNT_BAN: 'error_code.account_ban',
  SOCIAL_AUTHORIZATION_FAILED: 'error_code.social_authorization_failed',
  PASSWORD_INCONSISTENCY: 'error_code.password_inconsistency',
  EMAIL_NO_ACCOUNT: 'error_code.email_no_account',
  CAPTCHA_FREQUENCY: 'error_code.captcha_frequency',
} as const;

type ErrorName = keyof typeof LoginErrorKey;

const NAMES_BY_CODE: Record<number, ErrorName> = {
  1: 'IGNORE',
  1000: 'NETWORK',
  1001: 'EMAIL_HAS_TAKEN',
  1002: 'NETWORK_TIMEOUT',
  1003: 'PASSWORD_INCONSISTENCY',
  1004: 'EMAIL_NO_ACCOUNT',
  10000: 'SYSTEM',
  10001: 'SYSTEM',
  10002: 'SYSTEM',
  10003: 'SYSTEM',
  10101: 'INVALID_EMAIL',
  10102: 'HAS_ACCOUNT',
  10103: 'NO_ACCOUNT',
  10104: 'INCORRECT_CODE',
  10105: 'INCORRECT_ACCOUNT',
  10106: 'RESTRICTED',
  10109: 'SYSTEM',
  10110: 'INCORRECT_PASSWORD',
  10113: 'EMAIL_HAS_CONNECTED',
  10116: 'ACCOUNT_BAN',
  10117: 'IP_BAN',
  10118: 'SOCIAL_AUTHORIZATION_FAILED',
  10119: 'CAPTCHA_FREQUENCY',
  10120: 'INFORMATION_OUT',
  20100: 'SYSTEM',
  20101: 'EXPIRED',
  20102: 'AUTHORITY',
  30002: 'INVALID_REDEMPTION_CODE',
  30004: 'USED_REDEMPTION_CODE',
  30005: 'EXPIRED_REDEMPTION_CODE',
};

const CAPTCHA_CODES = [10107, 10108];

export type LoginFailure = { captcha: true } | { captcha: false; key: string };

/** Whether a failed attempt asks for a captcha, or else which message it shows. */
export function readLoginFailure(failure: unknown): LoginFailure {
  const code = (failure as { code?: number } | undefined)?.code;
  if (code !== undefined && CAPTCHA_CODES.includes(code)) return { captcha: true };
  return { captcha: false, key: LoginErrorKey[NAMES_BY_CODE[code ?? -1] ?? 'SYSTEM'] };
}
