import type { Numeric } from '../../foundation/units';

export interface PickerOption {
  text: string;
  value: Numeric;
  disabled?: boolean;
}

/** The enabled row that is nearest to `index`. The direction in which the finger was moving comes first. */
export function nearestEnabled(options: readonly PickerOption[], index: number, direction = 1): number {
  const start = Math.max(0, Math.min(index, options.length - 1));
  for (let distance = 0; distance < options.length; distance++) {
    for (const candidate of [start + distance * direction, start - distance * direction]) {
      if (options[candidate] && !options[candidate].disabled) return candidate;
    }
  }
  return start;
}

/** A single column may be given without a surrounding list. */
export function toColumns(columns: readonly PickerOption[] | readonly PickerOption[][]): PickerOption[][] {
  return Array.isArray(columns[0]) ? (columns as PickerOption[][]) : [columns as PickerOption[]];
}

/** The selected row of each column. The first row if the value isn't among the options. */
export function selectedRows(
  columns: readonly PickerOption[][],
  values: readonly (Numeric | undefined)[],
): number[] {
  return columns.map((options, column) => {
    const index = options.findIndex((option) => option.value === values[column]);
    return nearestEnabled(options, index);
  });
}
