import { isRecord } from '@/common/records';
import type { MachineSettings } from '../ew550-ext';
import { type ConfigWrite, ew550Modes, isMode, type ModeConfigs } from '../modes';

/** What the user has typed, or a text that says what is wrong with it. */
type Checked<T> = T | string;

export const processForm = { parType: 'hotpress', configs: '', hotpressSelect: '', vacuumSelect: '' };
export const machineForm = { language: '', temperatureUnit: '', paramChangeConfirm: '' };

export const languages = ['EN', 'CH', 'FR', 'DE', 'ES', 'IT', 'PT', 'NL', 'PL', 'JP'];

const MODES = ew550Modes.join(', ');

export interface Field<F> {
  name: keyof F & string;
  label: string;
  placeholder: string;
  type?: 'text' | 'textarea' | 'number';
}

export const processFields: Field<typeof processForm>[] = [
  { name: 'parType', label: '参数类型 (parType):', placeholder: `请输入: ${MODES}` },
  {
    name: 'configs',
    label: '配置 (configs):',
    placeholder: '请输入JSON格式的配置（对象或数组），例如: {} 或 []',
    type: 'textarea',
  },
  {
    name: 'hotpressSelect',
    label: '热压选择 (hotpressSelect):',
    placeholder: '请输入数字（可选）',
    type: 'number',
  },
  {
    name: 'vacuumSelect',
    label: '吸塑选择 (vacuumSelect):',
    placeholder: '请输入数字（可选）',
    type: 'number',
  },
];

export const machineFields: Field<typeof machineForm>[] = [
  { name: 'language', label: '语言 (language):', placeholder: `请输入: ${languages.join(', ')}（可选）` },
  { name: 'temperatureUnit', label: '温度单位 (temperatureUnit):', placeholder: '请输入: C 或 F（可选）' },
  {
    name: 'paramChangeConfirm',
    label: '确认参数变更 (paramChangeConfirm):',
    placeholder: '请输入: true 或 false（可选）',
  },
];

/** Puts everything into one write: with several, the press might accept only the choice of a material. */
export function readProcessForm(form: typeof processForm): Checked<ConfigWrite> {
  const { parType, configs } = form;
  if (!isMode(parType)) return `参数类型无效，请输入: ${MODES}`;
  if (!configs.trim()) return '请填写 configs 参数';
  const selects = { hotpress: form.hotpressSelect, vacuum: form.vacuumSelect };
  const filled = Object.entries(selects).filter(([, slot]) => String(slot).trim());
  const chosen: ModeConfigs = Object.fromEntries(
    filled.map(([mode, slot]) => [mode, { select: Number(slot) }]),
  );
  try {
    const typed = JSON.parse(configs);
    const choice = chosen[parType];
    // A list can only be materials. Taken as it is, it would replace the choice.
    const values = choice && Array.isArray(typed) ? { material: typed } : typed;
    return { ...chosen, [parType]: isRecord(values) ? { ...choice, ...values } : values };
  } catch {
    return 'configs 格式错误，请输入有效的JSON格式';
  }
}

export function readMachineForm(form: typeof machineForm): Checked<MachineSettings> {
  const settings: MachineSettings = {};
  const language = form.language.trim().toUpperCase();
  if (language && !languages.includes(language)) return `语言无效，请输入: ${languages.join(', ')}`;
  if (language) settings.language = language;
  const unit = form.temperatureUnit.trim().toUpperCase();
  if (unit === 'C' || unit === 'F') settings.temperatureUnit = unit;
  else if (unit) return '温度单位无效，请输入: C 或 F';
  const confirm = form.paramChangeConfirm.trim().toLowerCase();
  if (confirm && confirm !== 'true' && confirm !== 'false') return '确认参数变更无效，请输入: true 或 false';
  if (confirm) settings.paramChangeConfirm = confirm === 'true';
  return Object.keys(settings).length ? settings : '请至少填写一个参数';
}
