/*
 * Downloads the first address of a check result into a target path and keeps the state of that
 * transfer. The owner sets `checkResult` before it calls `download`. While the transfer runs,
 * `downloading` and the cancel function handed over by the file helper let `dispose` stop it.
 * Unpacking is a separate step with its own paths, and uses none of this state.
 */
import { createLogger } from '../bridge/logger';
import { fileHelper } from './file-helper';

interface CheckOptions {
  resId?: string;
  /** The target folder of the package. */
  dest: string;
  silent?: boolean;
}

interface CheckResult {
  shouldUpdate: boolean;
  downloadUrl: string | string[];
}

interface DownloadOptions {
  /** Saves each download in its own file in the folder `dest`. */
  useTimestamp?: boolean;
  onProgress?: (progress: number) => void;
}

const logger = createLogger('[Updater]');

/** Downloads one package. Its owner checks for updates and sets `checkResult`. */
export class ResourceUpdater {
  readonly checkOption: CheckOptions;
  checkResult: CheckResult | null = null;
  downloading = false;
  downloadCancelable: (() => void) | null = null;

  constructor(options: CheckOptions) {
    this.checkOption = { silent: false, ...options };
  }

  get shouldUpdate(): boolean {
    return this.checkResult?.shouldUpdate ?? false;
  }

  async download({ useTimestamp = false, onProgress }: DownloadOptions = {}): Promise<string | undefined> {
    logger.log('download');
    // `flat` treats one address and a list alike: 'a' and ['a', 'b'] both give 'a'. Without a
    // check result, or with an empty list, this is undefined.
    const url = [this.checkResult?.downloadUrl].flat()[0];
    if (!url) {
      logger.error('下载资源，未检测到有效下载地址');
      return undefined;
    }
    const { dest } = this.checkOption;
    this.downloading = true;
    try {
      const result = await fileHelper.downloadFile(url, {
        pathToSave: useTimestamp ? `${dest}/${timestamp(new Date())}.ext` : dest,
        onProgress,
        onCancel: (cancel) => {
          this.downloadCancelable = cancel;
        },
      });
      logger.log('updater download', result);
      return result;
    } finally {
      // Also runs after a failure, which still reaches the caller. `dispose` looks at this flag
      // first, so it does nothing once the download has ended.
      this.downloading = false;
    }
  }

  dispose(): void {
    if (!this.downloading || !this.downloadCancelable) return;
    logger.log('取消下载扩展资源');
    this.downloadCancelable();
    this.downloadCancelable = null;
  }

  unZip(source: string, target: string): Promise<unknown> {
    return fileHelper.unzipFile(source, target);
  }
}

/**
 * Months count from zero, hence the 1. Padding makes 9:07:03 end in 09_07_03; two calls within one
 * second give the same name.
 */
function timestamp(time: Date): string {
  return [
    time.getFullYear(),
    time.getMonth() + 1,
    time.getDate(),
    time.getHours(),
    time.getMinutes(),
    time.getSeconds(),
  ]
    .map((part) => String(part).padStart(2, '0'))
    .join('_');
}
