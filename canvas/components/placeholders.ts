import { copyData, ownValue } from '@/common/plain-data';
import { isRecord } from '@/common/records';
import type { ComponentProps } from './component-record';

const PLACEHOLDER = /\{\{([^}]*)\}\}/g;
const INSERTED: readonly string[] = ['string', 'number', 'boolean'];

export function propValueMap(props: ComponentProps): Record<string, unknown> {
  return Object.fromEntries(Object.entries(props).map(([name, prop]) => [name, prop?.value]));
}

/** A deep copy in which each `{{name}}` or `{{name.part}}` is replaced by the prop's value, or by nothing. */
export function substituteProps<T>(target: T, props: ComponentProps | undefined): T {
  if (!target || !props) return target;
  const values = propValueMap(props);
  return fill(target, (path) => {
    let value: unknown = values;
    for (const part of path.trim().split('.')) value = isRecord(value) ? ownValue(value, part) : undefined;
    return INSERTED.includes(typeof value) ? String(value) : '';
  }) as T;
}

/** Replaces inside of each text, not in the whole record's JSON: a quotation mark in a value must not break it. */
function fill(value: unknown, textOf: (path: string) => string): unknown {
  if (typeof value === 'string') {
    return value.includes('{{') ? value.replace(PLACEHOLDER, (_, path: string) => textOf(path)) : value;
  }
  if (Array.isArray(value)) return value.map((item) => fill(item, textOf));
  if (!isRecord(value)) return copyData(value);
  const filled: Record<string, unknown> = {};
  for (const key of Object.keys(value)) filled[key] = fill(value[key], textOf);
  return filled;
}

/** Filled placeholders are always texts. This turns them into numbers or switches where the prop's type says so. */
export function coerceParamsByPropTypes(
  params: Record<string, unknown>,
  props: ComponentProps,
): Record<string, unknown> {
  const coerce = (name: string, value: unknown) => {
    const type = ownValue(props, name)?.type;
    if (type === 'number') return Number(value);
    if (type === 'boolean') return value !== 'false' && !!value;
    return value;
  };
  return Object.fromEntries(Object.entries(params).map(([name, value]) => [name, coerce(name, value)]));
}
