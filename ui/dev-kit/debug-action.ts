/** What is typed or chosen before a call; it is kept under its key. */
export interface DebugField {
  key: string;
  label?: string;
  type?: 'text' | 'number' | 'textarea' | 'select' | 'switch';
  placeholder?: string;
  rows?: number;
  options?: { label: string; value: unknown }[];
  /** Beside a switch. */
  texts?: { on: string; off: string };
  /** Gives the field a button of its own. */
  submit?(): unknown;
}

export interface DebugButton {
  text: string;
  type?: 'primary' | 'default' | 'danger' | 'warning';
  /** It ends what a machine does, as those of type "danger" do. */
  isStop?: boolean;
  /** Disabled while a call with this key runs. */
  busyKey?: string;
  isDisabled?(): boolean;
  press(): unknown;
}

/** One row of a debug page: some calls that belong together, and what they need. */
export interface DebugAction {
  title: string;
  badge?: string;
  note?: string;
  fields?: DebugField[];
  buttons?: DebugButton[];
  /** A text that follows what it shows; nothing while there is none. */
  text?(): string | undefined;
}

export interface DebugGroupRecord {
  title: string;
  actions: DebugAction[];
}

/** The values of all fields by their keys. */
export type DebugValues = Record<string, unknown>;
