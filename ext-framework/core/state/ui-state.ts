import { ref } from 'vue';

/** The initial state of an extension's pages. */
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

/** Flags of the page before a job. Every extension gets its own record. */
export const defaultPageViewConfig = () => ({
  isPreviewHeaderNoticeShow: ref(false),
  /** The job can only start after its frame was run. */
  isProcessBtnEnabledDependsOnWalkBorder: true,
  isPreviewWalkBorderButtonShow: false,
});
