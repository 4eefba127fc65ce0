/** Texts by their keys, either nested or with dots in the keys. */
export interface MessageTree {
  [key: string]: string | MessageTree | MessageTree[] | string[];
}

function isTree(value: unknown): value is MessageTree {
  return value !== null && typeof value === 'object' && !Array.isArray(value);
}

/** Merges trees into a new one. Later texts replace earlier ones, except for null, which is ignored. */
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

/** A copy of `messages` without the keys in `pack`. */
export function removeKeysFromBuiltInData(messages: MessageTree, pack: MessageTree): MessageTree {
  const kept = { ...messages };
  for (const [key, value] of Object.entries(pack)) {
    const known = kept[key];
    if (!isTree(value)) delete kept[key];
    else if (isTree(known)) kept[key] = removeKeysFromBuiltInData(known, value);
  }
  return kept;
}

/** Makes texts from outside safe for the message format: special characters become "-", and empty texts are dropped. */
export function removeEmptyStringValues<T>(value: T): T {
  if (typeof value === 'string') return value.replace(/[@{}|$]/g, '-') as T;
  if (Array.isArray(value)) return value.filter((item) => item !== '').map(removeEmptyStringValues) as T;
  if (!isTree(value)) return value;
  const entries = Object.entries(value).filter(([, item]) => (item as unknown) !== '');
  return Object.fromEntries(entries.map(([key, item]) => [key, removeEmptyStringValues(item)])) as T;
}

/** Looks for the whole dotted key first, as a key may have both a text of its own and keys below it. */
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
