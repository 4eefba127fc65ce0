import type { Logger } from '@/common/log';
import type { MaskInfo } from '@/gcode/job/types';
import type { AlgorithmKit } from './algorithm-kit';
import type { FileHelper, FileSystem } from './file-service';

/** The device and native side of what the host gives an extension. */
export interface ExtDeviceContext {
  readonly logger: Logger;
  /** Sends an event to the main view and resolves with its answer. */
  postMessageToMain<T = unknown>(eventName: string, payload?: unknown): Promise<T>;
  postMessageToAllView(message: { action: string; payload?: unknown }): unknown;
  readonly projectEventNames: Readonly<Record<string, string>>;
  readonly messageEventNames: Readonly<Record<string, string>>;
  readonly commonEventNames: Readonly<Record<string, string>>;

  readonly zqm: AlgorithmKit;
  /** Without a slash at the end. Empty while it isn't known. */
  readonly appDataPath: string;
  readonly path: unknown;
  readonly fs: FileSystem;
  readonly fileHelper: FileHelper;
  readonly version: string;

  uploadGcode(options: unknown): Promise<unknown>;
  sliceImage(...args: unknown[]): Promise<unknown>;

  // Not offered by this host.
  readonly maskInfo?: MaskInfo;
  readonly algorithmVersion?: string;
}
