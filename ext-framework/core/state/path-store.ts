import { reactive } from 'vue';

export interface PathHook {
  /** Runs first. If it throws, the value isn't changed. */
  before?(value: unknown): unknown;
  after?(value: unknown): unknown;
}

export type PathValues = [path: string, value: unknown][];

/** Reactive state of pages. It is set by dotted paths, which may have hooks. */
export class PathStore {
  readonly data: Record<string, unknown>;

  constructor(
    data: object,
    protected readonly hooks: Record<string, PathHook> = {},
  ) {
    this.data = reactive({ ...data });
  }

  async update(path: string, value: unknown): Promise<void>;
  async update(values: PathValues): Promise<void>;
  async update(path: string | PathValues, value?: unknown): Promise<void> {
    if (typeof path === 'string') return this.updateByPath(path, value);
    for (const pair of path) await this.updateByPath(...pair);
  }

  /** Without a `before` hook the value is already set when the call returns. */
  async updateByPath(path: string, value: unknown): Promise<void> {
    const { before, after } = this.hooks[path] ?? {};
    if (before) await before(value);
    setByPath(this.data, path, value);
    after?.(value);
  }
}

function setByPath(record: Record<string, unknown>, path: string, value: unknown): void {
  const names = path.split('.');
  const last = names.pop()!;
  let owner = record;
  for (const name of names) {
    owner[name] ??= {};
    owner = owner[name] as Record<string, unknown>;
  }
  owner[last] = value;
}
