/**
 * Checks form values against lists of rules and returns one failure, with its message key, for
 * each broken rule. The rules of a field are tested independently, so one value can fail several.
 */
export interface FieldRule {
  required?: boolean;
  min?: number;
  max?: number;
  message: string;
}

export type FormRules = Record<string, FieldRule[]>;

export interface FieldFailure {
  field: string;
  message: string;
}

function isBroken(value: string, { required, min = 0, max = Number.POSITIVE_INFINITY }: FieldRule): boolean {
  // A required rule ignores its bounds, so a length limit needs a rule of its own. Bounds are
  // inclusive.
  return required ? value === '' : value.length < min || value.length > max;
}

/** All broken rules, with their fields. */
export function validateForm(values: Record<string, unknown>, rules: FormRules): FieldFailure[] {
  return Object.entries(rules).flatMap(([field, fieldRules]) =>
    fieldRules
      .filter((rule) => isBroken(String(values[field] ?? ''), rule))
      .map(({ message }) => ({ field, message })),
  );
}

export const signInRules: FormRules = {
  account: [{ required: true, message: 'required.account.empty' }],
  password: [
    { required: true, message: 'required.password.empty' },
    { min: 6, max: 20, message: 'required.password.invalid' },
  ],
};
