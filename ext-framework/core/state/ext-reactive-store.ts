import { mergeRecords } from '@/common/records';
import type { DeviceExtBase } from '../base/device-ext-base';
import { PathStore } from './path-store';
import { defaultExtUiState } from './ui-state';

const ERROR_FLAG_MS = 5000;
const ERROR_FLAGS = [
  'formErrorMsgData.thicknessVisible',
  'formErrorMsgData.catchModeDiameterErrorVisible',
  'formErrorMsgData.curveModelErrorVisible',
];
const BUSY_FLAGS = [
  'walkBorder.visible',
  'wifiConfigVisible',
  'setting.visible',
  'setting.loading',
  'uploadGcodeVisible',
  'processing.isUploadingGCode',
  'processing.cancelProcessingLoading',
  'processing.pauseProcessingLoading',
  'processing.cancelUploadLoading',
];
const PREVIEW_CHECKS = ['elementCount', 'boundary', 'rotateMultiple'];

/** The state of the extension's pages, for models that show more than the base does. */
export class ExtReactiveStore extends PathStore {
  readonly defaultData: Record<string, unknown>;
  private debounceTimer?: ReturnType<typeof setTimeout>;

  constructor(
    private readonly ext: DeviceExtBase,
    overrides: object = {},
  ) {
    const defaults = mergeRecords(defaultExtUiState, overrides);
    super(structuredClone(defaults));
    this.defaultData = defaults;
    this.hooks['processing.visible'] = { after: (isVisible) => this.onProcessingVisible(Boolean(isVisible)) };
    this.hooks.cylinderPreviewVisible = { before: (isVisible) => isVisible && this.checkPreview() };
    for (const path of ERROR_FLAGS) {
      this.hooks[path] = { after: (isShown) => this.handleErrorMsg(Boolean(isShown), path) };
    }
  }

  /** Resets flags that a lost connection or a left page may not have cleared. */
  reset(extraPaths: string[] = []): void {
    for (const path of [...BUSY_FLAGS, ...extraPaths]) void this.update(path, false);
  }

  handleErrorMsg(isShown: boolean, path: string): void {
    if (isShown) this.resetErrorMsg(path);
  }

  /** All flags share one timer. If another flag is set meanwhile, the older one stays on. */
  resetErrorMsg(path: string): void {
    clearTimeout(this.debounceTimer);
    this.debounceTimer = setTimeout(() => void this.update(path, false), ERROR_FLAG_MS);
  }

  /** The canvas is inactive while the processing page covers it. */
  private onProcessingVisible(isVisible: boolean): void {
    const { ext } = this;
    const manager = ext.dataSource?.canvasManager;
    if (isVisible) {
      manager?.inactiveCanvas?.(ext.canvasId);
      return;
    }
    ext.log('enableDataSource set to true after close processing', Date.now());
    manager?.activeCanvas?.(ext.canvasId);
    ext.processing.enableDataSource = true;
  }

  private async checkPreview(): Promise<void> {
    await this.ext.parseData({ isWalkBorder: false });
    await this.ext.parts.checks.run(this.ext, PREVIEW_CHECKS);
  }
}
