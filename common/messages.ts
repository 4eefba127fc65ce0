/** Message keys to texts, nested or with dotted keys. */
export interface MessageTree {
  [key: string]: string | MessageTree | MessageTree[] | string[];
}

function isTree(value: unknown): value is MessageTree {
  return value !== null && typeof value === 'object' && !Array.isArray(value);
}

/** A new tree in which the later trees win, record by record. A text that is null is none, and replaces none. */
export function mergeMessages(...trees: (MessageTree | undefined)[]): MessageTree {
  const merged: MessageTree = {};
  for (const tree of trees) {
    for (const [key, value] of Object.entries(tree ?? {})) {
      if (value === null) continue;
      const known = merged[key];
      merged[key] = isTree(value) ? mergeMessages(isTree(known) ? known : undefined, value) : value;
    }
  }
  return merged;
}

/** A copy of `messages` without the keys that `pack` has. */
export function removeKeysFromBuiltInData(messages: MessageTree, pack: MessageTree): MessageTree {
  const kept = { ...messages };
  for (const [key, value] of Object.entries(pack)) {
    const known = kept[key];
    if (!isTree(value)) delete kept[key];
    else if (isTree(known)) kept[key] = removeKeysFromBuiltInData(known, value);
  }
  return kept;
}

/**
 * Texts from outside, made harmless for the message format: its special characters become "-" and empty
 * texts are dropped.
 */
export function removeEmptyStringValues<T>(value: T): T {
  if (typeof value === 'string') return value.replace(/[@{}|$]/g, '-') as T;
  if (Array.isArray(value)) return value.filter((item) => item !== '').map(removeEmptyStringValues) as T;
  if (!isTree(value)) return value;
  const entries = Object.entries(value).filter(([, item]) => (item as unknown) !== '');
  return Object.fromEntries(entries.map(([key, item]) => [key, removeEmptyStringValues(item)])) as T;
}

/** Finds a text by its whole dotted key first: one key may be a text and the stem of others. */
export function resolveMessage(messages: unknown, key: string): unknown {
  if (!isTree(messages)) return null;
  if (Object.hasOwn(messages, key)) return messages[key];
  let value: unknown = messages;
  for (const part of key.split('.')) {
    if (!isTree(value) || !Object.hasOwn(value, part)) return null;
    value = value[part];
  }
  return value;
}
