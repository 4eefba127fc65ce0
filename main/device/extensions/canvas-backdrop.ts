import { matchInstanceId } from '@/common/instance-id';
import { isRecord } from '@/common/records';
import type { BackdropImage } from '@/ext-framework/contract/app-context';
import type { Ext } from '@/ext-framework/contract/ext';
import { appManager } from '@/main/shell/app/app-manager';
import { DataSourceHolder } from '@/main/shell/project-data/data-source-holder';
import { editorService } from './canvas-editor';

/** The device whose photo lies under the canvas. */
let photographed = '';

/** Lays a picture under the canvas, where the device's work area is. */
export function showBackdrop(image: BackdropImage, ext: Ext): void {
  const { img, targetWidth, targetHeight } = isRecord(image) ? image : { img: image };
  if (!img) return;
  photographed = ext.instanceId;
  const option = placementFor(ext, targetWidth, targetHeight);
  const { setBackgroundStatus } = (appManager.appContext ?? {}) as {
    setBackgroundStatus?(status: object): void;
  };
  if (setBackgroundStatus) setBackgroundStatus({ showBackground: true, option, img });
  else editorService().updateCanvasBackdrop(option, img);
}

/** Called when a device becomes the current one: the user would place designs by the photo of another device's work area. */
export function removeBackdropOfOthers(instanceId: string): void {
  if (!photographed || matchInstanceId(photographed, instanceId)) return;
  photographed = '';
  editorService().cleanCanvasBackdrop();
}

function placementFor(ext: Ext, targetWidth?: number, targetHeight?: number): object {
  const mode = DataSourceHolder.dataSource?.currentDeviceData?.mode;
  if (!mode) return {};
  const { angle, offsetX, offsetY, bgMaskSize } = ext.getCurrentArea(mode).current;
  const { width, height } = ext.config.processingArea.base;
  return { angle, width: targetWidth || width, height: targetHeight || height, offsetX, offsetY, bgMaskSize };
}
