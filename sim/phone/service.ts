import type { PhoneFiles } from './files';
import type { JsonStore } from './json-store';

/** What a native service may use of the phone that it runs on. */
export interface PhoneContext {
  readonly address: string;
  /** The port of its file server. */
  readonly filePort: number;
  readonly files: PhoneFiles;
  /** The service's database, kept over restarts. */
  store<T>(name: string, initial: T): JsonStore<T>;
  /** Pushes an event to every page on this phone. */
  push(service: string, eventName: string, data: unknown): void;
  /** The user of the whole app: the native screens sign in and out, and so does the page. */
  readonly login: { token: string };
  /** What a person sets on the phone's screen. */
  readonly network: PhoneNetwork;
  readonly access: PhoneAccess;
  /** The native app around the page; a page asks for it only when it opens. */
  readonly host: { contentId: string };
  /** The page's messages to the native screens, oldest first. */
  readonly notices: Notice[];
  /** How many of the newest notices are kept. */
  readonly keptNotices: number;
  /** The machines that answer a search in the phone's network. */
  readonly neighbours: Neighbour[];
}

export interface PhoneNetwork {
  /** The name of the Wi-Fi that the phone is on; empty while it is off. */
  wifi: string;
  vpn: boolean;
}

/** What is switched on, and what the user allows the app. */
export interface PhoneAccess {
  bluetooth: boolean;
  location: boolean;
  mayUseBluetooth: boolean;
  mayUseLocation: boolean;
  /** Without a precise location the app doesn't get the name of the Wi-Fi either. */
  isLocationPrecise: boolean;
  mayUseCamera: boolean;
  /** On iOS an app has to be allowed to speak to others in the Wi-Fi. */
  mayUseNetwork: boolean;
}

export interface Neighbour {
  ip: string;
  name: string;
  version: string;
  sn: string;
}

export interface Notice {
  service: string;
  method: string;
  value: unknown;
  time: number;
}

/** The page that made a call. */
export interface Caller {
  /** Pushes an event of the called service to this page only. */
  push(eventName: string, data: unknown): void;
}

/**
 * Takes the call's params as the page sends them: a positional list or a record. The result is the answer's
 * data; a failure is the answer's message.
 */
export type NativeMethod = (params: never, caller: Caller) => unknown;

export type NativeService = Record<string, NativeMethod>;

export type NativeServiceFactory = (phone: PhoneContext) => NativeService;

/** A method whose answer is always the same. */
export const answer = (value?: unknown) => () => value;
