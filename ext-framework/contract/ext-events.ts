import { nameSet, type ValueOf } from '@/common/value-set';
import type { DeviceInfo } from './device-info';
import type { ExtMessage } from './ext-messages';
import type { WalkBorderMode } from './planning';

/** Events of an extension for the host and for its own helpers. */
export const ExtEvent = nameSet(
  'EXTENSION_MESSAGE',
  'CURVE_MEASURE',
  'CURVE_MEASURE_CANCEL',
  'SET_CURVE_PREVIEW_DISABLED',
  'CURVE_PREVIEW',
  'MARK_POSITION',
  'MARK_POSITION_DONE',
  'MARK_POSITION_CANCEL',
  'UPDATE_PROCESSING_AREA',
  'BATCH_UPDATE_PROCESSING_AREA',
  'UPDATE_DEVICE_INFO',
  'DEVICE_STATE_CHANGE',
  'UPDATE_CANVAS_BACK_DROP',
  'CLEAN_CANVAS_BACK_DROP',
  'DESTROY_CANVAS_PLUGIN',
  'UPDATE_CANVAS_LOCAL_BACK_DROP',
  'SET_HAS_CLOSE_IMG',
  'MOVE_CYLINDER',
  'UPDATE_POWER',
  'UPDATE_GMODE',
  'SET_KEEP_ALIVE_MESSAGE',
  'UPDATE_WALK_BORDER_PARAMS',
  'UPDATE_WALK_BORDER_TIP_MODAL_VISIBLE',
  'UPDATE_AUTO_FOCUS_REMAIN_MODAL_VISIBLE',
  'UPDATE_PROCESSING_STATE',
  'DEVICE_SETTING_MODAL_VISIBLE',
  'UPDATE_PROCESSING_MODE_DATA',
  'UPDATE_WIFI_CONFIG_CONNECTED',
  'UPDATE_INIT_ORIGIN_STATUS',
  'UPDATE_GCODE_PERCENT',
  'UPDATE_STEP',
  'UPDATE_BACKGROUND_URL',
  'UPDATE_EXT_INFO',
  'UPDATE_DEVICE_MODE',
);
export type ExtEvent = ValueOf<typeof ExtEvent>;

/** Device events that an extension announces to its own listeners, without payload. */
export const DeviceEvent = nameSet(
  'FOCUS',
  'CHECK_THICKNESS',
  'WALK_BORDER_DONE',
  'POST_POINT_TO_GUIDE',
  'REFRESH_BACKGROUND',
  'CAPTURE_BY_NEAR',
  'BEFORE_START',
  'START_PROCESS',
  'FINISH_PROCESS',
  'CANCEL_PROCESS',
  'PAUSE_PROCESS',
  'LASER_HEAD_ERR',
  'HEAD_UNLOCK',
  'ATTENDANT_INPUT',
  'CALIBRATE_ING',
  'CALIBRATE_DONE',
  'CALIBRATE_CANCEL',
  'MOCKUP_PRINT_CHECK',
);
export type DeviceEvent = ValueOf<typeof DeviceEvent>;

/**
 * The arguments of every event that an extension's emitter carries. A model adds events of its own by
 * declaring them on this interface.
 */
export interface ExtEventArgs extends Record<DeviceEvent, []> {
  EXTENSION_MESSAGE: [message: ExtMessage];
  UPDATE_PROCESSING_AREA: [area: object];
  /**
   * The whole merged device info, and the fields that have just been reported. Or a short form with only `instanceId` and
   * `currentStatus`.
   */
  UPDATE_DEVICE_INFO: [info: DeviceInfo & { instanceId: string }, news?: DeviceInfo];
  UPDATE_CANVAS_BACK_DROP: [backdrop: CanvasBackdrop];
  CLEAN_CANVAS_BACK_DROP: [];
  SET_KEEP_ALIVE_MESSAGE: [message: KeepAliveMessageData | ''];
  UPDATE_WALK_BORDER_PARAMS: [params: WalkBorderParams];
  UPDATE_WALK_BORDER_TIP_MODAL_VISIBLE: [visible: boolean];
  UPDATE_INIT_ORIGIN_STATUS: [status: { isInitiatingOrigin: boolean; isInitiatedOrigin: boolean }];
  /** A machine state; the empty text clears the step. */
  UPDATE_STEP: [step: string];
  UPDATE_EXT_INFO: [info: Record<string, unknown> & { instanceId: string }];

  connected: [];
  /** Emitted by the host when the device is lost. */
  disconnect: [reason?: unknown];
  /** On the model's settings page, the user wants to remove the machine from the account. */
  unbindDevice: [];
  /** The machine has answered a stop or a pause. It isn't known yet whether it obeys. */
  HALT_ANSWERED: [];
  /**
   * A report doesn't fit the job that the machine works on. After `delay` ms the machine is asked, unless its state has
   * changed by then.
   */
  STATE_DOUBTED: [delay: number];
  /** Position of the laser head. */
  autoReportPoint: [point: { x?: number; y?: number; X?: number; Y?: number }];
  SHOERT_PRESS: [button: string];
  LONG_PRESS: [button: string];
}

export interface CanvasBackdrop {
  img: string;
  forceShow?: boolean;
  instanceId?: string;
}

export interface WalkBorderParams {
  power: number;
  speed: number;
  mode?: WalkBorderMode;
}

/** A tip that stays on screen; without `content` it clears the current one. */
export interface KeepAliveMessageData {
  /** A message key or HTML text. */
  content?: string;
  /** 1 marks a message that is not for the general toast. */
  scene?: number;
  duration?: number;
  uniqueId?: string;
  link?: string;
  linkText?: string;
  showLink?: boolean;
  forbidClick?: boolean;
  teleport?: string;
  bckWhiteColor?: boolean;
  customCb?: (params?: unknown) => void;
  customCbParams?: unknown;
}
