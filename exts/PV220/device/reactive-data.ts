/*
 * Gives the reactive store of a UV printer its starting values, a fixed tree of flags, counters
 * and texts. Nothing is computed here: the tree goes to ExtReactiveStore together with the
 * extension, and pages find values such as stepId 'preview' or rotaryOrient 'top' before a report
 * has come.
 */
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { ExtReactiveStore } from '@/ext-framework/core/state/ext-reactive-store';

/** What the pages of a UV printer show before anything has happened. */
const uvUiState = {
  processing: {
    visible: false,
    uploadPercentage: 0,
    isUploadingGCode: false,
    cancelUploadLoading: false,
    pauseProcessingLoading: false,
    cancelProcessingLoading: false,
    isCalculatingGCode: false,
    isCalculatingEstimateTime: false,
    estimatedTime: 0,
    stepId: 'preview',
    transferExceedLimit: false,
    delWhilePrint: false,
    diskSpaceAutoReleaseTipVisible: false,
  },
  taskTimeData: { lastStartTime: 0, timeUsed: 0 },
  printInfo: {
    printArea: 0,
    xPrecision: 0,
    yPrecision: 0,
    passNum: 0,
    frameNum: 0,
    estimatedInk: { color: 0, white: 0 },
    totalPdFileNum: 0,
    dpiAndPassNum: '',
    totalPdFileSize: 0,
    whiteInkLayer: '',
  },
  processingTaskDetail: {},
  focusTaskDetail: {},
  deviceInfo: { currentStatus: '', rotaryOrient: 'top' },
  processLoading: false,
  processLoadingTip: '',
  exportPrnLoading: '',
  suppressHeadTempCheckOnce: false,
  suppressHeadProtectCheckOnce: false,
  headProtectPending: { active: false, startedAt: 0, taskId: '', plan: null },
};

export class PV220ReactiveData extends ExtReactiveStore {
  constructor(ext: DeviceExtBase) {
    // This class adds no state or behaviour of its own, so a new starting value belongs in
    // uvUiState.
    super(ext, uvUiState);
  }
}
