const COMMON = [
  'workingMode',
  'gapCheck',
  'beepEnable',
  'flameAlarm',
  'flameLevelHLSelect',
  'fillLightBrightness',
  'fillLightBrightFront',
  'fillLightBrightBack',
  'purifierTimeout',
  'purifierBeepEnable',
  'taskId',
  'ConveyorURate',
  'ConveyorAngleCompensate',
  'zMoveSpeed',
  'globalOffsetZ',
  'laserOffsetRed',
  'laserOffsetUv',
  'laserOffsetBlue',
  'secondOffsetFlag',
  'focusPower',
  'safePower',
  'framePower',
];
const ACCESSORIES = ['flameAlarmRecord', 'fireboxV1_5Used', 'gapCheckWithKey', 'enablePreheat'];

/** What the extension reads of a machine's configuration. */
export const oldConfigKeys = [...COMMON, 'zPositionSecondCompensate', 'zPositionCompensate', ...ACCESSORIES];
export const newConfigKeys = [
  ...COMMON,
  'irLightFocusBrightness',
  'zPositionSecondCompensate',
  ...ACCESSORIES,
  'mdMode',
];

export const userConfig = (kv: unknown) => ({ alias: 'config', type: 'user', kv });
