import { translateFor } from './locale';

/** A modifier, a record of flags, or any nesting of both. */
export type Modifiers = string | number | false | null | undefined | Record<string, unknown> | Modifiers[];

export type Bem = (element?: Modifiers, modifiers?: Modifiers) => string;

function withModifiers(base: string, modifiers: Modifiers): string {
  if (!modifiers) return '';
  if (Array.isArray(modifiers)) return modifiers.map((item) => withModifiers(base, item)).join('');
  if (typeof modifiers === 'object') {
    return withModifiers(
      base,
      Object.keys(modifiers).filter((key) => modifiers[key]),
    );
  }
  return ` ${base}--${modifiers}`;
}

/**
 * The basics of every component: its registered name, a function for its class names, and its texts. `bem()` is the block,
 * `bem('title')` an element, `bem({ round })` and `bem('title', ['left'])` add modifiers.
 */
export function kitNamespace(shortName: string) {
  const name = `ovd-${shortName}`;
  const bem: Bem = (element, modifiers) => {
    if (typeof element !== 'string') return name + withModifiers(name, element);
    const base = element ? `${name}__${element}` : name;
    return base + withModifiers(base, modifiers);
  };
  return { name, bem, translate: translateFor(name) };
}
