import type { Translate } from '@/ext-framework/contract/app-context';
import { HeadState, UvSku } from '../model/hardware';
import { NO_READING_TEMP } from '../model/open-constants';
import type { PrintHead } from '../uv-info';

export type TempUnit = 'C' | 'F';

/** Formats a temperature in degrees Celsius in the user's unit. */
export function formatTemp(celsius: number, unit: TempUnit): string {
  return `${Math.round(unit === 'F' ? celsius * 1.8 + 32 : celsius)}°${unit}`;
}

export interface PrintHeadRow {
  title: string;
  value: string;
}

const key = (name: string) => `device.pv220.${name}`;

function stateKey(head: PrintHead | undefined): string {
  if (!head) return key('status_unknown');
  if (head.exit_state === false) return key('not_in_place');
  // A faulty head must not be shown as asleep, as nobody would care for it.
  if (head.work_state === HeadState.ABNORMAL) return key('device_state.error');
  return key(head.work_state === HeadState.AWAKE ? 'working' : 'standby');
}

/** Both heads, also of a printer that has only one. */
export function printHeadRows(
  heads: unknown,
  sku: unknown,
  unit: TempUnit,
  t: Translate,
  format: typeof formatTemp = formatTemp,
): PrintHeadRow[] {
  const known: PrintHead[] = Array.isArray(heads) ? heads : [];
  return [1, 2].map((road) => {
    const isAbsent = road === 2 && sku === UvSku.SINGLE_UV;
    const head = isAbsent ? undefined : known.find(({ ink_road }) => ink_road === road);
    const temp = head?.temp ?? NO_READING_TEMP;
    const reading = temp === NO_READING_TEMP ? '' : `(${format(temp, unit)})`;
    return { title: t(key(`printhead_${road}`)) + reading, value: t(stateKey(head)) };
  });
}
