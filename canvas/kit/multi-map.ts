/** A map with several different values for each key. The subclasses differ in the form in which they return the values. */
abstract class MultiMap<K, V, List extends Iterable<V>> {
  private readonly map = new Map<K, Set<V>>();

  /** If the function returns nothing, the value itself is the key. */
  constructor(
    values: Iterable<V> = [],
    keyOf?: (value: V, index: number, values: Iterable<V>) => K | undefined,
  ) {
    let index = 0;
    for (const value of values) this.add(keyOf?.(value, index++, values) ?? (value as unknown as K), value);
  }

  protected abstract listOf(values: Iterable<V>): List;

  /** The number of values of all keys. */
  get size(): number {
    let size = 0;
    for (const values of this.map.values()) size += values.size;
    return size;
  }

  add(key: K, value: V): this {
    const values = this.map.get(key);
    if (values) values.add(value);
    else this.map.set(key, new Set([value]));
    return this;
  }

  has(key: K, value: V): boolean {
    return this.map.get(key)?.has(value) ?? false;
  }

  /** Returns whether the key had the value. */
  delete(key: K, value: V): boolean {
    const values = this.map.get(key);
    if (!values?.delete(value)) return false;
    if (values.size === 0) this.map.delete(key);
    return true;
  }

  private keyOf(value: V): [K] | undefined {
    for (const [key, values] of this.map) if (values.has(value)) return [key];
    return undefined;
  }

  hasValue(value: V): boolean {
    return !!this.keyOf(value);
  }

  /** Removes the value from the first key that has it. */
  deleteValue(value: V): boolean {
    const found = this.keyOf(value);
    return !!found && this.delete(found[0], value);
  }

  hasKey(key: K): boolean {
    return this.map.has(key);
  }

  /** A new list with the values of a key. Empty for an unknown key. */
  getKey(key: K): List {
    return this.listOf(this.map.get(key) ?? []);
  }

  deleteKey(key: K): boolean {
    return this.map.delete(key);
  }

  keys(): IterableIterator<K> {
    return this.map.keys();
  }

  *entries(): Generator<[K, V]> {
    for (const [key, values] of this.map) for (const value of values) yield [key, value];
  }

  *values(): Generator<V> {
    for (const [, value] of this.entries()) yield value;
  }

  *iterateKeyList(): Generator<{ key: K; list: List }> {
    for (const [key, values] of this.map) yield { key, list: this.listOf(values) };
  }

  [Symbol.iterator](): Generator<V> {
    return this.values();
  }

  forEach(callback: (value: V, key: K, map: this) => void): void {
    for (const [key, value] of this.entries()) callback(value, key, this);
  }
}

export class ListMultiMap<K, V> extends MultiMap<K, V, V[]> {
  protected override listOf(values: Iterable<V>): V[] {
    return [...values];
  }
}

export class SetMultiMap<K, V> extends MultiMap<K, V, Set<V>> {
  protected override listOf(values: Iterable<V>): Set<V> {
    return new Set(values);
  }
}
