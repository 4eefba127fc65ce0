export interface MenuOption {
  value: unknown;
  label: string;
  disabled?: boolean;
  color?: string;
  icon?: string;
  children?: MenuOption[];
}

export interface MenuRow<T> {
  option: T;
  hasUnderline: boolean;
  hasGapBelow: boolean;
}

const GROUP = 3;

/** Groups the rows by three, with lines inside a group and a gap between two groups. */
export function menuRows<T>(options: readonly T[]): MenuRow<T>[] {
  return options.map((option, index) => {
    const isLast = index === options.length - 1;
    const endsGroup = (index + 1) % GROUP === 0;
    return { option, hasUnderline: !endsGroup && !isLast, hasGapBelow: endsGroup && !isLast };
  });
}
