import type { DebugAction, DebugButton, DebugField, DebugValues } from '@/ui/dev-kit/debug-action';
import type { CallHistory } from '@/ui/dev-kit/use-call-history';
import type { Cm420Apis } from '../api/requests';
import type { Cm420Ext } from '../device/cm420-ext';
import type { GavroValue } from './debug-values';

type ButtonLook = Pick<DebugButton, 'type' | 'isStop'>;

/** One button, whose call is logged under its name. */
export interface Call extends ButtonLook {
  text?: string;
  name: string;
  /** The arguments, which are also logged. A text says why the call isn't possible. */
  args?(): object | string;
  run(args: never): unknown;
}

/** Makes the rows of the page out of calls. */
export function actionMaker(ext: Cm420Ext, history: CallHistory, values: DebugValues) {
  /** Getters, as text and name may change with the page. */
  const toButton = (call: Call): DebugButton => ({
    get text() {
      return call.text ?? '执行';
    },
    type: call.type,
    isStop: call.isStop,
    get busyKey() {
      return call.name;
    },
    press() {
      const { name, args, run } = call;
      const given = args?.();
      if (typeof given === 'string') return history.refuse(name, given);
      return history.run(name, given, () => run(given as never));
    },
  });

  /** Calls the machine's request itself. */
  const raw = (text: string, name: keyof Cm420Apis, type?: DebugButton['type']): DebugButton => ({
    text,
    type,
    busyKey: name,
    press() {
      const call = ext.apis?.[name];
      if (!call) return history.refuse(name, `apis.${name} 不存在`);
      return history.run(name, undefined, () => call());
    },
  });

  const setConfig = (key: GavroValue, value: unknown) =>
    history.run(`setConfigs.${key}`, { [key]: value }, () => ext.setConfigs({ [key]: value }));

  /** The machine expects tenths. */
  const tenfold = (key: GavroValue) => Number(values[key]) * 10;
  const row = (key: GavroValue, label: string, submit: () => unknown): DebugField => ({
    key,
    label,
    type: 'number',
    submit,
  });

  return {
    raw,
    setConfig,
    tenfold,
    row,
    percentRow: (key: GavroValue, label: string) =>
      row(key, `${label} (%)`, () => setConfig(key, tenfold(key))),
    action: (title: string, note: string, calls: Call[], rest: Partial<DebugAction> = {}): DebugAction => ({
      title,
      note,
      ...rest,
      buttons: [...calls.map(toButton), ...(rest.buttons ?? [])],
    }),
  };
}

export type ActionMaker = ReturnType<typeof actionMaker>;
