import type { Ext } from '@/ext-framework/contract/ext';
import type { ExtMessage } from '@/ext-framework/contract/ext-messages';
import type { DeviceData } from '../manager/current-device';
import { editorService } from './canvas-editor';

/** What the host does with the news of its extensions. */
export interface ExtListener {
  updateCurrentData(data: DeviceData, instanceId: string): void;
  distributeExtensionMessage(message: ExtMessage): void;
}

/** For as long as the extension lives, which is as long as the page does. */
export function subscribeHost(ext: Ext, listener: ExtListener): void {
  ext.on('UPDATE_PROCESSING_AREA', (area) => editorService().updateCanvasArea(area));
  ext.on('UPDATE_DEVICE_INFO', (info) => listener.updateCurrentData({ ...info }, ext.instanceId));
  ext.on('CLEAN_CANVAS_BACK_DROP', () => editorService().cleanCanvasBackdrop());
  ext.on('UPDATE_WALK_BORDER_PARAMS', (params) => {
    ext.walkBorderParams = params;
  });
  ext.on('UPDATE_CANVAS_BACK_DROP', ({ img, forceShow, instanceId }) =>
    ext.appContext.updateBackImg({ img }, forceShow, instanceId),
  );
  ext.on('EXTENSION_MESSAGE', (message) => listener.distributeExtensionMessage(message));
}
