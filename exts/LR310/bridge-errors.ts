import type { CommonErrorEntry } from '@/ext-framework/core/checks/common-error';

/** The codes by which the native screens know a refusal or a failure. They are the same for both models. */
export const LR310_BRIDGE_ERRORS = {
  DEVICE_NOT_CONNECTED: { code: 'LR310_DEVICE_NOT_CONNECTED', msg: 'Device is not connected' },
  DEVICE_ERROR: { code: 'LR310_DEVICE_ERROR', msg: 'Device is in error state' },
  DEVICE_BUSY: { code: 'LR310_DEVICE_BUSY', msg: 'Device is busy' },
  SET_CONFIG_FAILED: { code: 'LR310_SET_CONFIG_FAILED', msg: 'Failed to write device config' },
  GET_CONFIG_FAILED: { code: 'LR310_GET_CONFIG_FAILED', msg: 'Failed to read device config' },
  CAPABILITY_NOT_SUPPORTED: {
    code: 'LR310_CAPABILITY_NOT_SUPPORTED',
    msg: 'Capability not supported on this model',
  },
  FOCUS_CONTROL_FAILED: { code: 'LR310_FOCUS_CONTROL_FAILED', msg: 'Failed to control laser head focus' },
  INIT_ORIGIN_TIMEOUT: { code: 'LR310_INIT_ORIGIN_TIMEOUT', msg: 'Initialize origin timed out' },
  FOCUS_ABORTED_BY_PANEL: {
    code: 'LR310_FOCUS_ABORTED_BY_PANEL',
    msg: 'Focus aborted by device panel button (user adjusted focus)',
  },
  GCODE_FILE_UNAVAILABLE: {
    code: 'LR310_GCODE_FILE_UNAVAILABLE',
    msg: 'Processing gcode file is missing or empty',
  },
  UPLOAD_JOB_FAILED: { code: 'LR310_UPLOAD_JOB_FAILED', msg: 'Failed to upload processing job' },
} as const satisfies Record<string, CommonErrorEntry>;
