export type KeyType = 'delete' | 'submit' | 'extra';

export interface KeyConfig {
  text: string;
  type?: KeyType;
  wider?: boolean;
}

export interface LayoutOptions {
  /** With "custom" there is room for extra keys. */
  theme: string;
  extraKey: string | readonly string[];
  digits: readonly string[];
}

export const DIGITS = ['1', '2', '3', '4', '5', '6', '7', '8', '9'] as const;

export function shuffled<T>(items: readonly T[], random = Math.random): T[] {
  const result = [...items];
  for (let i = result.length - 1; i > 0; i--) {
    const j = Math.floor(random() * (i + 1));
    [result[i], result[j]] = [result[j]!, result[i]!];
  }
  return result;
}

/** The keys beside the sidebar. Each row has three. */
export function keyLayout({ theme, extraKey, digits }: LayoutOptions): KeyConfig[] {
  const keys: KeyConfig[] = digits.map((text) => ({ text }));
  if (theme !== 'custom') return [...keys, { text: '0' }];

  const texts = typeof extraKey === 'string' ? [extraKey].filter(Boolean) : extraKey;
  const [first, second] = texts.map((text): KeyConfig => ({ text, type: 'extra' }));
  const wideZero = { text: '0', wider: true };
  if (texts.length > 2) return keys;
  if (second) return [...keys, first!, { text: '0' }, second];
  if (!first) return [...keys, wideZero];
  return first.text === '.' ? [...keys, wideZero, first] : [...keys, first, wideZero];
}

/** The text after a key was pressed. The sign is put in front, and a point is only allowed after a number. */
export function typeKey(text: string, key: string): string {
  if (key === '-') return text.startsWith('-') ? text : `-${text}`;
  if (key === '.') return /^-?\d+$/.test(text) ? `${text}.` : text;
  return text + key;
}
