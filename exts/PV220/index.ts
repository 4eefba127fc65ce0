export { CAPTURE_BACKGROUND_CODE } from './capture/capture-codes';
export { PV220ReactiveData } from './device/reactive-data';
export { UvPrinterExt as Ext } from './device/uv-printer-ext';
export { Processing } from './job/processing';
export { ProcessManager } from './process/process-manager';
export { TaskQueue } from './queue/task-queue';
