type DataRecord = Record<string, unknown>;

/** Page data that an extension keeps while it lives. The key is a processing mode or a path such as "canvasId.showCoord". */
export class ModeDataMap {
  private dataMap: DataRecord = {};

  /** Dots in mode and key don't count as a path. */
  setModeData(mode: string, key: string, value: unknown): void {
    this.setData([mode, key], value);
  }

  getModeData(mode: string, key: string): unknown {
    return this.getData([mode, key]);
  }

  deleteModeData(mode: string, key: string): void {
    const record = this.getData(mode) as DataRecord | undefined;
    if (record) delete record[key];
  }

  setData(path: string | string[], value: unknown): void {
    const keys = this.keysOf(path);
    const last = keys.pop()!;
    let record = this.dataMap;
    for (const key of keys) {
      record[key] ??= {};
      record = record[key] as DataRecord;
    }
    record[last] = value;
  }

  getData(path: string | string[]): unknown {
    return this.keysOf(path).reduce<unknown>(
      (value, key) => (value as DataRecord | null | undefined)?.[key],
      this.dataMap,
    );
  }

  /** Adds an empty entry under the whole text, which hides the value at that path. */
  deleteData(key: string): void {
    this.dataMap[key] = null;
  }

  init(): void {
    this.clear();
  }

  clear(): void {
    this.dataMap = {};
  }

  private keysOf(path: string | string[]): string[] {
    if (typeof path !== 'string') return [...path];
    return path in this.dataMap ? [path] : (path.match(/[^.[\]]+/g) ?? [path]);
  }
}
