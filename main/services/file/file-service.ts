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
  /** Gets the function that cancels the transfer. */
  onCancel?: OnCancel;
  /** Called just before the start, for which the transfer may have waited. If it throws, nothing is sent to the phone. */
  beforeStart?(): void;
}

/**
 * All access of the page to the phone's files. Its base classes contain the plain operations, the contents and the projects.
 * This class adds the transfers, whose progress the phone reports by events.
 */
export class VyxFileHelper extends ProjectFiles implements FileHelper, FileSystem {
  private readonly transfers = new Transfers();
  private openings = 0;

  constructor(...args: ConstructorParameters<typeof ProjectFiles>) {
    super(...args);
    globalThis.window?.addEventListener('pagehide', () => this.transfers.stopOrders());
  }

  /**
   * To be called at the start of the page, before any transfer. If the phone has killed the last page, there was no
   * "pagehide": the phone would go on sending its job, and the machine would begin by itself.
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

  /** Resolves as soon as the phone has begun. The rest is reported as progress. */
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

  /** If the user opens another project meanwhile, or taps twice, only the last call reports anything. */
  openCloudVyx(a: unknown, onProgress?: OnProgress): Promise<unknown> {
    const opening = ++this.openings;
    const isLast = () => opening === this.openings;
    const follow: OnProgress = (progress) => isLast() && onProgress?.(progress);
    const silence = new Promise<void>(() => {});
    const opened = this.transfer('openCloudVyx', [a], { onProgress: follow });
    return opened.finally(() => (isLast() ? undefined : silence));
  }

  /** Also cancels an opening that still waits and that the phone doesn't know yet. */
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

  /** Resolves with the path of the downloaded file. */
  downloadFile(
    url: string,
    { pathToSave, ...callbacks }: TransferCallbacks & { pathToSave: string },
  ): Promise<string> {
    const taskId = String(uniqueTime());
    return this.transfer('downloadFile', [url, pathToSave, taskId], callbacks, taskId);
  }

  /**
   * Does nothing, as the phone adds the head and tail of a program itself. It exists for callers that also run on other
   * hosts.
   */
  writeWithHeadTail(...args: unknown[]): false {
    logger.warn('-- writeWithHeadTail 移动端对GCode的头尾操作逻辑不同，此方法只为防止报错', ...args);
    return false;
  }

  /** Does nothing. It exists for callers that also run on other hosts. */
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
