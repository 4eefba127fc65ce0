/** The error messages of the sign-in form, as message keys. */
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

/** By error code. */
export const loginErrorKeys: Readonly<Record<number, string>> = {
  1: LoginErrorKey.IGNORE,
  1000: LoginErrorKey.NETWORK,
  1001: LoginErrorKey.EMAIL_HAS_TAKEN,
  1002: LoginErrorKey.NETWORK_TIMEOUT,
  1003: LoginErrorKey.PASSWORD_INCONSISTENCY,
  1004: LoginErrorKey.EMAIL_NO_ACCOUNT,
  10000: LoginErrorKey.SYSTEM,
  10001: LoginErrorKey.SYSTEM,
  10002: LoginErrorKey.SYSTEM,
  10003: LoginErrorKey.SYSTEM,
  10101: LoginErrorKey.INVALID_EMAIL,
  10102: LoginErrorKey.HAS_ACCOUNT,
  10103: LoginErrorKey.NO_ACCOUNT,
  10104: LoginErrorKey.INCORRECT_CODE,
  10105: LoginErrorKey.INCORRECT_ACCOUNT,
  10106: LoginErrorKey.RESTRICTED,
  10109: LoginErrorKey.SYSTEM,
  10110: LoginErrorKey.INCORRECT_PASSWORD,
  10113: LoginErrorKey.EMAIL_HAS_CONNECTED,
  10116: LoginErrorKey.ACCOUNT_BAN,
  10117: LoginErrorKey.IP_BAN,
  10118: LoginErrorKey.SOCIAL_AUTHORIZATION_FAILED,
  10119: LoginErrorKey.CAPTCHA_FREQUENCY,
  10120: LoginErrorKey.INFORMATION_OUT,
  20100: LoginErrorKey.SYSTEM,
  20101: LoginErrorKey.EXPIRED,
  20102: LoginErrorKey.AUTHORITY,
  30002: LoginErrorKey.INVALID_REDEMPTION_CODE,
  30004: LoginErrorKey.USED_REDEMPTION_CODE,
  30005: LoginErrorKey.EXPIRED_REDEMPTION_CODE,
};

/**
 * These codes have no entry in the table above, because they lead to a captcha instead of a
 * message.
 */
const CAPTCHA_CODES = [10107, 10108];

/**
 * The key exists only in the variant without a captcha, so TypeScript makes callers test `captcha`
 * before they read it.
 */
export type LoginFailure = { captcha: true } | { captcha: false; key: string };

/** Whether a failed attempt requires a captcha. If not, the message to show. */
export function readLoginFailure(failure: unknown): LoginFailure {
  // The cast checks nothing at run time. Optional chaining covers a failure that is null or
  // undefined, and an ordinary Error without a code gives undefined too.
  const code = (failure as { code?: number } | undefined)?.code;
  // This test has to come before the lookup below. Without it, 10107 and 10108 would end up as the
  // general system error, as the table doesn't list them.
  if (code !== undefined && CAPTCHA_CODES.includes(code)) return { captcha: true };
  // A missing code becomes -1, which the table doesn't contain, so it takes the same fallback as
  // an unknown code. For example, 10110 gives the incorrect password key, while 77 and a failure
  // without a code both give the system key.
  return { captcha: false, key: loginErrorKeys[code ?? -1] ?? LoginErrorKey.SYSTEM };
}
