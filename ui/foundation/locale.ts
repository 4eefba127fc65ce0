import { shallowRef } from 'vue';
import { enUS } from '../locales/en-US';

export interface LocalePack {
  [key: string]: string | string[] | { [key: string]: string | string[] };
}

const current = shallowRef({ code: 'en-US', pack: enUS as LocalePack });

/** The language of the kit. Visible components follow a change. */
export const Locale = {
  use(code: string, pack: LocalePack): void {
    current.value = { code, pack };
  },
  get code(): string {
    return current.value.code;
  },
};

function camelCase(name: string): string {
  return name.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase());
}

/** The texts of one component. If it has no text for the key, the common one is used, or an empty text if there is none. */
export function translateFor(componentName: string) {
  const section = camelCase(componentName);
  return <T extends string | string[] = string>(key: string): T => {
    const { pack } = current.value;
    const own = pack[section];
    const text = typeof own === 'object' && !Array.isArray(own) ? own[key] : undefined;
    return (text ?? pack[key] ?? '') as T;
  };
}
