import type { AppContext } from 'vue';
import type { Logger } from '@/common/log';
import type { Translate } from '../../contract/app-context';
import type { ExtDefinition } from '../../contract/definition';
import type { KeepAliveMessageData } from '../../contract/ext-events';
import type { ExtMessagePayload, ExtMessageType } from '../../contract/ext-messages';
import type { ProcessingType } from '../../contract/processing';
import type { DeviceErrorManager } from '../errors/device-error-manager';
import { isMovingByState } from '../job/processing-state';
import { emitExtMsg } from '../messages/ext-message';
import { pageTextOf } from '../messages/native-warning';
import { ExtBase } from './ext-base';
import type { ExtContexts } from './ext-context-base';
import type { ExtMessageOptions, ExtUi, ShownMessage } from './ext-ui';
import { installKeepAliveHook } from './keep-alive-hook';
import type { ExtParts } from './parts';
import { RouteMessages } from './route-message';
import { extAppContextHolder } from './ui-app-context';

/** The messages of an extension to the user, and its log. */
export abstract class ExtMessageBase extends ExtBase {
  readonly ui: ExtUi;
  deviceErrorManager: DeviceErrorManager;
  private readonly routeMessages = new RouteMessages(this, () => this.appContext.router);

  /** Toasts by text or message key. */
  readonly message = {
    info: (msg: string) => this.showMsgToast({ msg, icon: 'info' }),
    success: (msg: string) => this.showMsgToast({ msg, icon: 'success' }),
    warning: (msg: string) => this.showMsgToast({ msg, icon: 'warning' }),
    error: (msg: string) => this.showMsgToast({ msg, icon: 'error' }),
    loading: (msg: string) => this.showMsgToast({ msg, icon: 'loading' }),
  };

  constructor(
    definition: ExtDefinition,
    contexts: ExtContexts,
    { ui, errors }: Pick<ExtParts, 'ui' | 'errors'>,
  ) {
    super(definition, contexts);
    this.ui = ui;
    this.deviceErrorManager = errors(this);
    ui.i18nStr = this.formatMsg;
    installKeepAliveHook(this);
  }

  get formatMsg(): Translate {
    return this.appContext.formatMsg;
  }

  get logger(): Logger {
    return this.deviceContext.logger;
  }

  /**
   * Something moves, burns or is hot, so the user must not reach into the machine. Texts that ask him to do that warn him
   * then. Machine lines whose state doesn't show the work of other phones also look at other values.
   */
  get isMoving(): boolean {
    return isMovingByState(this);
  }

  /** New firmware is on its way to the machine or an accessory, or being installed: nobody may switch them off. */
  abstract get isUpdating(): boolean;

  /** The name for texts that may stand beside another machine with the same name. */
  get shownName(): string {
    return this.appContext.tellApart?.(this.deviceInfo) ?? this.deviceInfo.name ?? '';
  }

  setUiAppContext(context: AppContext | undefined): void {
    extAppContextHolder.setAppContext(context);
  }

  showMsgToast({ msg, icon }: { msg: string; icon: string }): ShownMessage {
    return this.showMessage({ key: msg, contentI18nKey: pageTextOf(this, msg), type: icon });
  }

  showMessage({
    key,
    args = {},
    contentI18nKey = '',
    type = 'info',
    options = {},
    render,
  }: ExtMessageOptions): ShownMessage {
    const contentI18nArgs = this.handleArgs(args);
    return this.ui.showGlobalMessage({ key, type, contentI18nKey, contentI18nArgs, options, render });
  }

  /** Replaces each text by its translation, in place. */
  handleArgs<T extends Record<string, unknown>>(args: T): T {
    return this.appContext.handleArgs(args);
  }

  destroyMessage(key: string, immediateClose?: boolean): void {
    this.ui.destroyMessage({ key, immediateClose });
  }

  /** Shows the message on the named pages only, by default in the editor. */
  handleRouteMessage(message: ExtMessageOptions, routeNames?: string[]): ShownMessage | undefined {
    return this.routeMessages.show(message, routeNames);
  }

  /** Sends a message to the native screens. */
  emitExtMsg<T extends ExtMessageType>(eventType: T, payload?: ExtMessagePayload<T>): void {
    emitExtMsg(this, this.logger, eventType, payload);
  }

  showKeepAliveMessage(message: KeepAliveMessageData & { type?: string }): void {
    this.ui.showKeepAliveMessage(message);
  }

  cleanKeepAliveMessage(): void {
    this.ui.cleanKeepAliveMessage();
  }

  showlastKeepAliveMessageIfExist(): void {
    this.ui.showlastKeepAliveMessageIfExist();
  }

  /** The speed range of flat laser work for a laser power. */
  getSpeedScopeByPowerAndProcessingType(
    power: number,
    type: ProcessingType,
  ): { min: number; max: number } | undefined {
    const ranges = this.config.deviceMetaData?.speed?.LASER_PLANE?.filter((range) => range.type === type);
    const range = ranges?.find((known) => known.power.includes(power)) ?? ranges?.[0];
    return range && { min: range.min, max: range.max };
  }

  // The log.

  get logPrefix(): string {
    return `[设备${this.id}]`;
  }
  log(...values: unknown[]): void {
    this.logger.log(this.logPrefix, ...values);
  }
  logInfo(...values: unknown[]): void {
    this.logger.info(this.logPrefix, ...values);
  }
  logWarn(...values: unknown[]): void {
    this.logger.warn(this.logPrefix, ...values);
  }
  logError(...values: unknown[]): void {
    this.logger.error(this.logPrefix, ...values);
  }
  logDebug(...values: unknown[]): void {
    this.logger.debug(this.logPrefix, ...values);
  }

  createLogger(tag: string): Logger {
    return {
      log: (...values) => this.log(tag, ...values),
      info: (...values) => this.logInfo(tag, ...values),
      warn: (...values) => this.logWarn(tag, ...values),
      error: (...values) => this.logError(tag, ...values),
      debug: (...values) => this.logDebug(tag, ...values),
    };
  }

  override dispose(): void {
    this.routeMessages.stop();
    this.deviceErrorManager.onDestroy();
    super.dispose();
  }
}
