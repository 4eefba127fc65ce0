/**
 * Holds the choices of the debug page's select fields, made from tables in the order written here.
 * The entry `hotpress` becomes the label 'hotpress (热压)' with the value 'hotpress'.
 */
const modeNames = {
  hotpress: '热压',
  hotbake: '烘烤',
  hotsublimation: '热升华',
  vacuum: '吸塑',
  vacuumsublimation: '吸塑升华',
};

export const PARAM_TYPE_OPTIONS = Object.entries(modeNames).map(([value, name]) => ({
  label: `${value} (${name})`,
  value,
}));
/**
 * The vacuum mode has no `autoStart`, and the argument type of `setAutoStart` on the debug page
 * excludes it too.
 */
export const AUTO_START_MODE_OPTIONS = PARAM_TYPE_OPTIONS.filter(({ value }) => value !== 'vacuum');

const languageNames = {
  EN: 'English',
  CH: '中文',
  FR: 'Français',
  DE: 'Deutsch',
  ES: 'Español',
  IT: 'Italiano',
  PT: 'Português',
  NL: 'Nederlands',
  PL: 'Polski',
  JP: '日本語',
};
export const LANGUAGE_OPTIONS = Object.entries(languageNames).map(([value, name]) => ({
  label: `${value} (${name})`,
  value,
}));

export const TEMP_UNIT_OPTIONS = [
  { label: '°C (摄氏)', value: 'C' },
  { label: '°F (华氏)', value: 'F' },
];

export const VACUUM_CALIB_MODE_OPTIONS = [
  { label: 'auto (设备自动)', value: 'auto' },
  { label: 'manual (手动)', value: 'manual' },
  { label: 'auto+manual (自动后手动微调)', value: 'auto+manual' },
];
