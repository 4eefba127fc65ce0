import type { Component, InjectionKey } from 'vue';
import { failureRecord } from '@/common/failure-text';
import { createLogger } from '@/main/bridge/logger';
import { appManager } from '@/main/shell/app/app-manager';
import { mountPopup } from '@/ui/foundation/mount-popup';

const logger = createLogger('[ConnectionHelp]');

/** Lets the parts of the troubleshooting popup close it. */
export const CLOSE_TROUBLESHOOTING: InjectionKey<() => void> = Symbol('close troubleshooting');

export interface TroubleshootingOptions {
  show?: boolean;
  onClose?: () => void;
}

export interface ConnectHelperOptions {
  show?: boolean;
  /** 1: the list of models, 2: the guide of a model. */
  step?: number;
  onClose?: () => void;
}

/** Each popup has one place on the page, so a new one replaces the last one of its kind. */
async function open(
  load: () => Promise<{ default: Component }>,
  options: object,
  containerId: string,
  removeAfter?: number,
): Promise<void> {
  const { appContext } = appManager;
  if (!appContext) throw new Error('the application is not mounted');
  const { default: component } = await load();
  mountPopup(component, { show: true, ...options }, { appContext, containerId, removeAfter });
}

const report = (error: unknown) => logger.error('the help could not be shown', failureRecord(error));

/** Checks the network between the phone and the machine whose connection failed. */
export function showConnectionTroubleshooting(options: TroubleshootingOptions = {}): void {
  open(() => import('./ConnectionTroubleshooting.vue'), options, 'connection-troubleshooting').catch(report);
}

/** Shows how to connect a machine, step by step. */
export function showConnectHelper(options: ConnectHelperOptions = {}): void {
  // Not removed at once, as the component tells its caller after it has closed.
  const removeAfter = 1000;
  open(() => import('./ConnectHelperModel.vue'), options, 'connect-helper-mount-node', removeAfter).catch(
    report,
  );
}
