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
  /** What is logged beside the name; a text is why there can't be a call. */
  args?(): object | string;
  run(args: never): unknown;
}

/** Makes rows of the page from what they call. */
export function actionMaker(ext: Cm420Ext, history: CallHistory, values: DebugValues) {
  /** Text and name may follow what the page shows. */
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

  /** The requests as the machine knows them. */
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

  /** The machine counts in tenths. */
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
