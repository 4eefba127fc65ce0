/** The paths of the machine's reports. */
export const cm420MqttTopics = {
  MEASURE_DONE: '/v1/project/device/measure',
  RESET_START: '/v1/project/device/go-home/start',
  RESET_FINISH: '/v1/project/device/go-home/result',
  GOTO_FINISH: '/v1/project/device/move/finish',
  VIBRATION_RESULT: '/v1/project/vibration/result',
  DEVICE_STATE: '/v1/platform/device/state',
  MACHINE_INFO: '/v1/platform/device/machine-info',
  WIFI_INFO: '/v1/platform/wifi/info',
  DEVICE_PROCESS: '/v1/platform/device/process',
  DEVICE_ALARM: '/v1/platform/device/alarm',
  HEAD_CHANGE: '/v1/project/laser-head/info',
  LID_STATE: '/v1/project/peripheral/lid',
  FIREBOX_SPRAY: '/v1/project/accessory/firebox-spray',
  FOUR_COLOR_PRINTER: '/v1/project/inkjet/report',
} as const;
export type Cm420Topic = keyof typeof cm420MqttTopics;

/** The reports by which the machine tells that an ordered step has ended. */
export type AwaitedTopic = 'MEASURE_DONE' | 'RESET_FINISH' | 'GOTO_FINISH' | 'VIBRATION_RESULT';

/** How long to wait for these reports, in ms. */
export const socketEventTimeouts: Readonly<Record<AwaitedTopic, number>> = {
  MEASURE_DONE: 30_000,
  RESET_FINISH: 30_000,
  GOTO_FINISH: 30_000,
  VIBRATION_RESULT: 600_000,
};
