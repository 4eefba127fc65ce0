import type { FileHelper, FileSystem } from '@/ext-framework/contract/file-service';
import type { BridgeEvent } from '../../bridge/hub';
import { createLogger } from '../../bridge/logger';
import { ProjectFiles } from './project-files';
import { type TransferName, transferKinds } from './transfer-kinds';
import { Transfers } from './transfers';
import { uniqueTime } from './unique-time';

const logger = createLogger('[VyxFileHelper]');

type OnProgress<T = number> = (progress: T) => void;
type OnCancel = (cancel: () => void) => void;

interface TransferCallbacks {
  onProgress?: OnProgress;
  /** Is handed the function that cancels the transfer. */
  onCancel?: OnCancel;
  /** Ahead of its start, for which it may have waited. What fails here the phone never gets. */
  beforeStart?(): void;
}

/**
 * The page's one way into the phone's files. The classes below it hold the plain operations, the contents and
 * the projects; here are the transfers, which the phone reports by events.
 */
export class VyxFileHelper extends ProjectFiles implements FileHelper, FileSystem {
  private readonly transfers = new Transfers();
  private openings = 0;

  constructor(...args: ConstructorParameters<typeof ProjectFiles>) {
    super(...args);
    globalThis.window?.addEventListener('pagehide', () => this.transfers.stopOrders());
  }

  /**
   * Belongs to the start, ahead of all transfers. A page that the phone kills fires no "pagehide": the phone would go on
   * sending, and the machine begin by itself.
   */
  endLeftOrder(): void {
    const { cancelMethod } = transferKinds.uploadGcode;
    this.transfers.endLeft('uploadGcode', () => this.notify(cancelMethod, [], 5000));
  }

  override processEvent({ eventName, data }: BridgeEvent): void {
    this.transfers.report(eventName, data);
  }

  uploadGcode(
    url: string,
    headCode: string,
    tailCode: string,
    filePath: string,
    useFormData: boolean,
    onProgress?: OnProgress,
    onCancel?: OnCancel,
    contentType = 'application/octet-stream',
    beforeStart?: () => void,
  ): Promise<unknown> {
    const params = [url, headCode, tailCode, filePath, useFormData, contentType];
    return this.transfer('uploadGcode', params, { onProgress, onCancel, beforeStart });
  }

  uploadVyx(
    a: unknown,
    b: unknown,
    c: unknown,
    d: unknown,
    e: unknown,
    onProgress?: OnProgress,
    onCancel?: OnCancel,
  ): Promise<unknown> {
    return this.transfer('uploadVyx', [a, b, c, d, e], { onProgress, onCancel });
  }

  uploadVyxFromSystem(
    a: unknown,
    b: unknown,
    c: unknown,
    d: unknown,
    e: unknown,
    onProgress?: OnProgress,
    onCancel?: OnCancel,
  ): Promise<unknown> {
    return this.transfer('uploadVyxFromSystem', [a, b, c, d, e], { onProgress, onCancel });
  }

  /** Resolves as soon as the phone has begun; the rest is told by the progress. */
  downloadVyx(
    a: unknown,
    b: unknown,
    c: unknown,
    d: unknown,
    onProgress?: OnProgress,
    onCancel?: OnCancel,
  ): Promise<unknown> {
    return this.transfer('downloadVyx', [a, b, c, d], { onProgress, onCancel });
  }

  /** Whoever opens another one meanwhile, or taps twice, hears only of the last. */
  openCloudVyx(a: unknown, onProgress?: OnProgress): Promise<unknown> {
    const opening = ++this.openings;
    const isLast = () => opening === this.openings;
    const follow: OnProgress = (progress) => isLast() && onProgress?.(progress);
    const silence = new Promise<void>(() => {});
    const opened = this.transfer('openCloudVyx', [a], { onProgress: follow });
    return opened.finally(() => (isLast() ? undefined : silence));
  }

  /** Also of one that the phone does not know of yet. */
  cancelOpenCloudVyx(): Promise<unknown> {
    this.transfers.dropWaiting('openCloudVyx');
    return this.request(transferKinds.openCloudVyx.cancelMethod, [], 5000);
  }

  uploadVyxPhoto(
    a: unknown,
    b: unknown,
    c: unknown,
    onProgress?: OnProgress,
    onCancel?: OnCancel,
  ): Promise<string> {
    return this.transfer('uploadVyxPhoto', [a, b, c], { onProgress, onCancel });
  }

  /** Answers the path of the downloaded file. */
  downloadFile(
    url: string,
    { pathToSave, ...callbacks }: TransferCallbacks & { pathToSave: string },
  ): Promise<string> {
    const taskId = String(uniqueTime());
    return this.transfer('downloadFile', [url, pathToSave, taskId], callbacks, taskId);
  }

  /** The phone adds head and tail of a program by itself: this is here for callers that know other hosts. */
  writeWithHeadTail(...args: unknown[]): false {
    logger.warn('-- writeWithHeadTail 移动端对GCode的头尾操作逻辑不同，此方法只为防止报错', ...args);
    return false;
  }

  /** For callers that know other hosts. */
  stat(_path: string): void {}

  private transfer<T>(
    name: TransferName,
    params: unknown[],
    { onProgress, onCancel, beforeStart }: TransferCallbacks,
    taskId?: string,
  ): Promise<T> {
    const start = () => {
      try {
        beforeStart?.();
      } catch (error) {
        return Promise.reject(error);
      }
      return this.request(name, params, 5000);
    };
    const stop = () => this.notify(transferKinds[name].cancelMethod, taskId ? [taskId] : [], 5000);
    const { result, cancel } = this.transfers.follow<T>(name, { start, stop, onProgress, taskId });
    onCancel?.(cancel);
    return result;
  }
}
