import type { DeviceException } from '@/ext-framework/contract/device-exception';
import type { AlarmLevel } from '@/ext-framework/contract/ext-messages';

/** An alarm as it goes to the native side, which has the texts of its keys. */
interface Cm420Alarm extends DeviceException {
  useNativeI18n: true;
  level: AlarmLevel;
}

const FLAME = '1001';
export const KNOWN_ALARMS: readonly string[] = [
  ...['5001', '5002', '5003', '5004', '5005', '5006', '5007', '5008'],
  ...['5020', '5021', '5022', '5023', '5024', '5025', '5026', '5027', '5028'],
  ...['5035', '5036', '5037', '5040', '5046', '5047', '5048'],
];
/** The message of these alarms is the temperature. */
const OVERHEATED: readonly string[] = ['5002', '5047', '5048'];
export const isOverheated = (code: string) => OVERHEATED.includes(code);

/** The machine reports its ink cap without an alarm code. These codes stand for its two reports. */
export const INK_CAP_CODES = { uncap: 5027, cap: 5028 } as const;

const key = (name: string) => `device_cm420_${name}`;
const DEFAULT_TITLE = key('alarm_default_title');

/** The app has no text for this code: it can only show the code. */
export const isUnlistedAlarm = ({ title }: Pick<MappedAlarm, 'title'>) => title === DEFAULT_TITLE;

const canBeIgnored = (code: string) => !(code >= '5020' && code <= '5028');
const isNumber = (text: string) => text.trim() !== '' && Number.isFinite(Number(text));

interface MappedAlarm
  extends Pick<DeviceException, 'important' | 'fireLevel' | 'isNeverSilenced' | 'isEndUntold'> {
  hostCode: string;
  emitLevel: AlarmLevel;
  title: string;
  content: string;
  canBeIgnored: boolean;
  useNativeI18n: true;
}

/** By level. The first is only a risk, and an unknown level counts as the third. */
const FLAMES = ['flame_risk_notice', 'flame_one_level', 'flame_two_level', 'flame_three_level'];

function flameAlarm(level: string): MappedAlarm {
  const fireLevel = { notice: 0, warning: 1, fatal: 3 }[level] ?? 2;
  const isRisk = fireLevel === 0;
  const name = key(FLAMES[fireLevel]!);
  return {
    hostCode: isRisk ? 'FIRE_RISK_NOTICE' : 'FIRE_RECOGNITION',
    emitLevel: fireLevel < 2 ? 'warning' : 'error',
    title: `${name}_title`,
    content: `${name}_content`,
    canBeIgnored: !isRisk,
    important: !isRisk,
    fireLevel,
    // That the user has ignored a flame hours ago says nothing about the next one.
    isNeverSilenced: !isRisk,
    useNativeI18n: true,
  };
}

/** Answers undefined for notices, except for that of a flame: no other concerns the user. */
export function mapCm420Alarm(alarm: {
  code: unknown;
  level?: unknown;
  message?: unknown;
}): MappedAlarm | undefined {
  const level = String(alarm.level ?? '').toLowerCase();
  const message = String(alarm.message ?? '');
  const [code = ''] = String(alarm.code).split('-');
  if (code === FLAME) return flameAlarm(level);
  if (level === 'notice') return undefined;
  const base = {
    hostCode: code,
    emitLevel: 'error',
    canBeIgnored: canBeIgnored(code),
    isEndUntold: true,
    useNativeI18n: true,
  } as const;
  if (!KNOWN_ALARMS.includes(code)) {
    return { ...base, title: DEFAULT_TITLE, content: [code, message].filter(Boolean).join('\n') };
  }
  const title = key(code);
  const content = `${title}_content`;
  const isHot = isOverheated(code) && isNumber(message);
  return { ...base, title, content: isHot ? `${key('laser_head_overheat_temp')}\n${content}` : content };
}

const warning = (code: string, title: string, content: string): Cm420Alarm => ({
  code,
  title: key(title),
  content: key(content),
  canBeIgnored: true,
  useNativeI18n: true,
  level: 'warning',
});

export const lidOpenAlarm = warning('LID_OPEN', 'lid_open_warning', 'lid_open_warning_content');
/**
 * The machine may have paused for a flame. But with the level of a flame, this alarm would take an answer that the user
 * gives to another machine's flame.
 */
export const unheardPauseAlarm: DeviceException & { level: AlarmLevel } = {
  code: 'PAUSED_UNHEARD',
  title: 'device.cm420.pausedUnheard.title',
  content: 'device.cm420.pausedUnheard.content',
  level: 'warning',
  important: true,
  canBeIgnored: false,
};
/** The extinguisher has sprayed, so there was a fire, whatever the camera has seen. The next spray has to be shown, too. */
export const fireboxAlarm: Cm420Alarm = {
  ...warning('FIREBOX_SPRAY', 'firebox_clean_lens_title', 'firebox_clean_lens_content'),
  important: true,
  isNeverSilenced: true,
};
