/*
 * Gives subclasses one flat set of members for what the host supplies in two context objects. The
 * constructor first settles the definition: it resolves the app type and writes the picked content
 * ids back into the same definition object. The getters read through to the contexts on every
 * access and keep no copies, so a value that the host replaces there is seen at the next read.
 * Both contexts are stored last, so code that runs during super() can't use these getters yet.
 */
import type { CloudAddresses, ExtAppContext } from '../../contract/app-context';
import type { ExtDefinition } from '../../contract/definition';
import type { ExtDeviceContext } from '../../contract/device-context';
import type { TaskManager } from '../../contract/task-manager';
import { pickByAppType, resolveAppType } from '../definition/app-type';
import { ExtEmitterBase } from '../definition/ext-emitter-base';

export interface ExtContexts {
  appContext: ExtAppContext;
  deviceContext: ExtDeviceContext;
}

/** What the host gives an extension, under the names that extensions use. */
export class ExtContextBase extends ExtEmitterBase {
  readonly version: string;
  readonly appContext: ExtAppContext;
  readonly deviceContext: ExtDeviceContext;

  constructor(definition: ExtDefinition, { appContext, deviceContext }: ExtContexts) {
    super(definition);
    const appType = resolveAppType(appContext);
    definition.extContentId = pickByAppType(definition.extContentId, appType);
    // A function stays as it is, so that the firmware id can still be worked out when it is
    // called. Other forms are settled here once.
    if (typeof definition.firmwareContentId !== 'function') {
      definition.firmwareContentId = pickByAppType(definition.firmwareContentId, appType);
    }
    this.version = definition.version ?? '1.0.0';
    this.appContext = appContext;
    this.deviceContext = deviceContext;
  }

  /**
   * The version of the host app, while `version` is that of the extension.
   */
  get vyxVersion(): string {
    return this.appContext.version;
  }

  get taskManager(): TaskManager {
    return this.appContext.utils.taskManager;
  }

  get domain(): CloudAddresses {
    return this.appContext.utils.getDomain().domain;
  }

  get utoken(): string {
    return this.appContext.utils.getLocalUToken();
  }

  get appDataPath(): string {
    return this.deviceContext.appDataPath;
  }

  get fileHelper(): ExtDeviceContext['fileHelper'] {
    return this.deviceContext.fileHelper;
  }

  get fs(): ExtDeviceContext['fs'] {
    return this.deviceContext.fs;
  }

  get zqm(): ExtDeviceContext['zqm'] {
    return this.deviceContext.zqm;
  }

  get commonEventNames(): ExtDeviceContext['commonEventNames'] {
    return this.deviceContext.commonEventNames;
  }

  get messageEventNames(): ExtDeviceContext['messageEventNames'] {
    return this.deviceContext.messageEventNames;
  }

  /** Sends an event to the main view. Answers undefined if nobody handles it. */
  postMessageToMain<T = unknown>(name: string, payload?: unknown): Promise<T | undefined> {
    return this.deviceContext.postMessageToMain<T | undefined>(name, payload);
  }

  postMessageToAllView(message: { action: string; payload?: unknown }): unknown {
    return this.deviceContext.postMessageToAllView(message);
  }
}
