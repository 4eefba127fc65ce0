import type { UnitData } from '@/ext-framework/contract/app-context';

/** Factors from millimetres to the unit. */
export const LengthUnit = { MM: 1, IN: 0.0393700787 } as const;

const units = {
  mm: { fractionDigits: 2, step: 1, scale: LengthUnit.MM, current: 'mm' },
  in: { fractionDigits: 3, step: 0.04, scale: LengthUnit.IN, current: 'in' },
} satisfies Record<string, UnitData>;

export type UnitName = keyof typeof units;

/** The unit that the user has chosen. */
export function getCacheUnit(): UnitName {
  return (localStorage.getItem('SETTING_UNIT') || 'mm') as UnitName;
}

/** How lengths are shown and stepped in a unit; undefined for an unknown one. */
export function getUnitData(unit: UnitName): UnitData;
export function getUnitData(unit: string): UnitData | undefined;
export function getUnitData(unit: string): UnitData | undefined {
  return Object.hasOwn(units, unit) ? units[unit as UnitName] : undefined;
}
