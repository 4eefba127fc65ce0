import { ref } from 'vue';

/** What the pages of an extension show before anything has happened. */
export const defaultExtUiState = {
  multiDongleModalVisible: false,
  processingMode: 'LASER_PLANE',
  curve: { visible: false },
  processing: {
    visible: false,
    batchTemplateSkip: [] as unknown[],
    again: false,
    layer: [] as unknown[],
    pressButtonRemindVisible: false,
    uploadPercentage: 0,
    isUploadingGCode: false,
    cancelUploadLoading: false,
    pauseProcessingLoading: false,
    cancelProcessingLoading: false,
  },
  cylinderPreviewVisible: false,
  firmware: { forceUpdate: false, visible: false },
  formErrorMsgData: {
    thicknessVisible: false,
    catchModeDiameterErrorVisible: false,
    curveModelErrorVisible: false,
  },
  updatePlugin: { hasUpdate: false, shouldUpdate: false },
  setting: { visible: false, loading: false },
  laserHeadNotDetected: false,
  connected: false,
  wifiConfigVisible: false,
  uploadGcodeVisible: false,
};

/** Flags of the page before a job; every extension has a record of its own. */
export const defaultPageViewConfig = () => ({
  isPreviewHeaderNoticeShow: ref(false),
  /** The job can start only after its frame has been run. */
  isProcessBtnEnabledDependsOnWalkBorder: true,
  isPreviewWalkBorderButtonShow: false,
});
