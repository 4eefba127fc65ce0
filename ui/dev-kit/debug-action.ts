/** An entry that is needed for a call. Its value is stored under its key. */
export interface DebugField {
  key: string;
  label?: string;
  type?: 'text' | 'number' | 'textarea' | 'select' | 'switch';
  placeholder?: string;
  rows?: number;
  options?: { label: string; value: unknown }[];
  /** The texts beside a switch. */
  texts?: { on: string; off: string };
  /** If set, the field has its own button. */
  submit?(): unknown;
}

export interface DebugButton {
  text: string;
  type?: 'primary' | 'default' | 'danger' | 'warning';
  /** The button stops a machine, as all buttons of the type "danger" do. */
  isStop?: boolean;
  /** Disabled while a call with this key runs. */
  busyKey?: string;
  isDisabled?(): boolean;
  press(): unknown;
}

/** A row of a debug page, with calls that belong together and the entries for them. */
export interface DebugAction {
  title: string;
  badge?: string;
  note?: string;
  fields?: DebugField[];
  buttons?: DebugButton[];
  /** A reactive text. Undefined if there is nothing to show. */
  text?(): string | undefined;
}

export interface DebugGroupRecord {
  title: string;
  actions: DebugAction[];
}

/** The values of all fields by their keys. */
export type DebugValues = Record<string, unknown>;
