/** The values with which a developer starts a print. An emptied number field contains a text. */
export const newStartForm = () => ({
  name: 'kws',
  totalPrintPass: 10 as number | string,
  estimateTime: 0 as number | string,
  printNum: 1 as number | string,
  processingMode: 'UV_PRINT',
});
export type StartForm = ReturnType<typeof newStartForm>;

export const START_TYPES = ['RIP_PROCESSING', 'RIP_TRANSFERRING'] as const;

export interface StartOptions {
  type: (typeof START_TYPES)[number];
  needRip: boolean;
}

/** Leaves out empty fields, but keeps 0. */
export function startRecord(form: StartForm, options: StartOptions): Record<string, unknown> {
  const filled = Object.entries(form).filter(([, value]) => value !== '' && !Number.isNaN(value));
  return { ...Object.fromEntries(filled), ...options };
}

const kinds: Readonly<Record<string, readonly string[]>> = {
  info: ['START_PROCESS', 'FRAME_READY', 'FRAME_WORKING'],
  subtlest: ['TRANSFERRING', 'PRINT_PREVIEW', 'BEFORE_START', 'WAIT_START', 'WAIT_PRINT', 'HEAT_STARTED'],
  warning: ['PAUSE_PROCESS'],
  error: ['error', 'CANCEL_PROCESS', 'DISCONNECT'],
  success: ['FINISH_PROCESS'],
};

/** The kind of `ovd-tag` for a stage. */
export const stageKind = (stage = ''): string =>
  Object.keys(kinds).find((kind) => kinds[kind]!.includes(stage)) ?? 'default';
