import { watch } from 'vue';
import { matchInstanceId } from '@/common/instance-id';
import type { Ext } from '@/ext-framework/contract/ext';
import type { ExtMessage } from '@/ext-framework/contract/ext-messages';
import type { DeviceData } from '../manager/current-device';
import { removeBackdropOfOthers } from './canvas-backdrop';
import { editorService } from './canvas-editor';

/** What the host does with events from its extensions. */
export interface ExtListener {
  currentInstanceId(): string;
  updateCurrentData(data: DeviceData, instanceId: string): void;
  distributeExtensionMessage(message: ExtMessage): void;
}

const HEAD_HEIGHT = 'ext:laserHead:z';
/**
 * Machines report these only when they change, and the native screens accept them only from the current machine. So they are
 * kept for later.
 */
const LASTING: readonly string[] = [HEAD_HEIGHT, 'ext:cm420:laserHeadInfo', 'ext:cm420:printerInfo'];

/**
 * These messages name no machine, so the native screens take them for the current one's: the wrong height or result would be
 * shown, or the wrong machine be set up. Another machine's homing screen would also cover a running job, which nobody could
 * cancel then. So they wait until their machine is the current one.
 */
const UNNAMED: readonly string[] = [
  HEAD_HEIGHT,
  'ext:cm420:resetState',
  'ext:update:firmware',
  'ext:need:calibration',
  'ext:onboarding:auto',
  'ext:lr310:originInitStatus',
  ...['ext:vacuumCalib:stateChanged', 'ext:vacuumCalib:result'],
  ...['ext:initCali:state', 'ext:initCali:result'],
  ...['ext:scanAlign:state', 'ext:scanAlign:result'],
  ...['ext:printCali:state', 'ext:printCali:result'],
  ...['ext:inkGuide:state', 'ext:inkGuide:result'],
];

/** There is no way to unsubscribe: the extension lives as long as the page. */
export function subscribeHost(ext: Ext, listener: ExtListener): void {
  ext.on('UPDATE_PROCESSING_AREA', (area) => editorService().updateCanvasArea(area));
  // Some reports contain only the machine's state, so they are merged.
  ext.on('UPDATE_DEVICE_INFO', (info) =>
    listener.updateCurrentData({ ...ext.deviceInfo, ...info }, ext.instanceId),
  );
  ext.on('UPDATE_WALK_BORDER_PARAMS', (params) => {
    ext.walkBorderParams = params;
  });
  ext.on('UPDATE_CANVAS_BACK_DROP', ({ img, forceShow, instanceId }) =>
    ext.appContext.updateBackImg({ img }, forceShow, instanceId),
  );
  const isCurrent = () => matchInstanceId(listener.currentInstanceId(), ext.instanceId);
  ext.on('CLEAN_CANVAS_BACK_DROP', () => isCurrent() && editorService().cleanCanvasBackdrop());
  /** Messages for the screens that are sent when the machine becomes the current one. */
  const held = new Map<string, ExtMessage>();
  const tell = (message: ExtMessage) => {
    const { eventType } = message;
    const isTold = isCurrent() || !UNNAMED.includes(eventType);
    held.delete(eventType);
    if (!isTold || LASTING.includes(eventType)) held.set(eventType, message);
    if (isTold) listener.distributeExtensionMessage(message);
  };
  ext.on('EXTENSION_MESSAGE', tell);
  watch(isCurrent, () => {
    if (!isCurrent()) return;
    removeBackdropOfOthers(ext.instanceId);
    [...held.values()].forEach(tell);
  });
  // What was reported over a connection is no longer valid after its end.
  ext.on('disconnect', () => {
    for (const eventType of [...held.keys()]) if (eventType !== HEAD_HEIGHT) held.delete(eventType);
  });
}
