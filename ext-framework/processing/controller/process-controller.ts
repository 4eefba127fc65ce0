/*
 * Gives callers one object for framing, for the checks before a job and for what is known of the
 * device's state. The constructor builds one helper per area around the same extension, and the
 * methods and getters below hand arguments and results through unchanged. The getters read the
 * helper on each access, so no copy kept here can go stale.
 */
import { CheckProcessAbility } from './check-process';
import { DeviceStateWatcher } from './device-state-watcher';
import type { ProcessCheckKind } from './failures';
import { MultiProcess } from './multi-process';
import type { ProcessingExt } from './processing-ext';
import { WalkBorderAbility } from './walk-border';

/** The `processing` member of every extension. Models derive their own classes from it and override single steps. */
export class ProcessController<E extends ProcessingExt = ProcessingExt> extends MultiProcess<E> {
  private readonly framing: WalkBorderAbility;
  private readonly checks: CheckProcessAbility;
  private readonly watcher: DeviceStateWatcher;

  constructor(ext: E) {
    super(ext);
    // WalkBorderAbility calls `ext.createLogger` in its constructor, so the extension must be able
    // to do that by the time it builds its controller.
    this.framing = new WalkBorderAbility(ext);
    this.checks = new CheckProcessAbility(ext);
    this.watcher = new DeviceStateWatcher(ext);
  }

  /**
   * With `isGenerateOnly` the framing program is built but not sent.
   */
  walkBorder(taskId?: string, isGenerateOnly?: boolean): Promise<void> {
    return this.framing.walkBorder(taskId, isGenerateOnly);
  }
  startWalkBorder(source: string): Promise<void> {
    return this.framing.startWalkBorder(source);
  }
  replaceWalkBorder(taskId?: string): Promise<void> {
    return this.framing.replaceWalkBorder(taskId);
  }
  stopWalkBorder(): Promise<void> {
    return this.framing.stopWalkBorder();
  }

  get canvasAvailableIdsMap() {
    return this.checks.canvasAvailableIdsMap;
  }
  checkProcess(kind: ProcessCheckKind) {
    return this.checks.checkProcess(kind);
  }
  configDataExportFunc() {
    return this.checks.configDataExportFunc();
  }
  checkDeviceLength() {
    return this.checks.checkDeviceLength();
  }

  get walkBorderTipModalVisible() {
    return this.watcher.walkBorderTipModalVisible;
  }
  get isFrameMode() {
    return this.watcher.isFrameMode;
  }
  get currentStatus() {
    return this.watcher.currentStatus;
  }
  destroyDeviceStateEvent(): void {
    this.watcher.destroyDeviceStateEvent();
  }
}
