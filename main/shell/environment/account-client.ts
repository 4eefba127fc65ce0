export interface CookieConfig {
  sameSite: 'None' | 'Lax' | 'Strict';
  secure: boolean;
  /** In minutes. */
  lifetime: number;
  domain: string;
}

/** What the account service has to know of this client. */
export class AccountClient {
  readonly domainSpace = 'ORVEL';
  readonly platform = 'VYX';
  readonly pageMode = 'WIN';
  readonly redirectUrl = '';
  area: 'CN' | 'EU' | 'US' = 'US';
  env: 'PROD' | 'TEST' | 'DEV' = 'PROD';
  cookieConfig: CookieConfig | undefined;

  /** The last two labels of the page's host; an address or a single name stays whole. */
  getRootDomain(): string {
    const { hostname } = location;
    return /^[\d.]+$|:/.test(hostname) ? hostname : hostname.split('.').slice(-2).join('.');
  }
}

export const accountClient = new AccountClient();
