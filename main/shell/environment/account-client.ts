export interface CookieConfig {
  sameSite: 'None' | 'Lax' | 'Strict';
  secure: boolean;
  /** In minutes. */
  lifetime: number;
  domain: string;
}

/** The data about this client that the account service needs. */
export class AccountClient {
  readonly domainSpace = 'ORVEL';
  readonly platform = 'VYX';
  readonly pageMode = 'WIN';
  readonly redirectUrl = '';
  area: 'CN' | 'EU' | 'US' = 'US';
  env: 'PROD' | 'TEST' | 'DEV' = 'PROD';
  cookieConfig: CookieConfig | undefined;

  /** The last two parts of the page's host name. An IP address or a single name is returned unchanged. */
  getRootDomain(): string {
    const { hostname } = location;
    return /^[\d.]+$|:/.test(hostname) ? hostname : hostname.split('.').slice(-2).join('.');
  }
}

export const accountClient = new AccountClient();
