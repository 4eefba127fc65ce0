import type { LogLevel } from '@/common/log';
import type { FileHelper } from './file-service';

/** What the host puts on the page's global object before it loads an extension. */
export interface HostPage {
  /** The services that the native side calls: there when the page runs inside the app. */
  readonly KWS?: object;
  readonly QoApi?: {
    readonly logger: { emit(level: LogLevel, ...values: unknown[]): void };
    readonly fileHelper: FileHelper;
    /** Lets the phone install a newer app, from this address if there is one. */
    updateAppVersion(address: string): Promise<unknown>;
    readonly openNative: {
      openWebInApp(url: string): Promise<unknown>;
      deviceWarning(isWarning: boolean): void;
    };
    /** The phone's protected storage. */
    readonly secureStorage?: {
      getItem(key: string): Promise<string | null>;
      setItem(key: string, value: string): Promise<unknown>;
    };
    readonly ping: { isIgnorePingResult(isIgnored: boolean, address: string): void };
  };
  /** The analytics kit. */
  readonly sensors?: {
    track(name: string, data?: Record<string, unknown>): void;
    registerPage?(properties: Record<string, unknown>): void;
  };
  /** The page has the phone's layout. */
  readonly __APP_BUILD__?: boolean;
  /** The build has the custom products of the pad app. */
  readonly __PAD_CUSTOM_BUILD__?: boolean;
}

export const hostPage = globalThis as unknown as HostPage;
