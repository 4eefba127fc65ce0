/** The first two version fields belong to one model. */
const MODELS = new Map([
  ['40.41', 'HN690'],
  ['40.51', 'LR310'],
  ['40.52', 'LR320'],
  ['40.53', 'LR330'],
  ['40.55', 'LR350'],
]);

/** The model code that a firmware version tells, or the empty text. */
export function modelOfFirmware(version = ''): string {
  return MODELS.get(version.split('.', 2).join('.')) ?? '';
}

/** By extension id: from which third version field on the firmware speaks the new protocol. */
const NEW_PROTOCOL_FROM = new Map([
  ['LR320', 15],
  ['SabloMax', 15],
  ['LR330', 6],
  ['LR360', 20],
  ['LR380', 3],
  ['LR390', 8],
  ['LR390-CLASS-4', 20],
  ['PV210', 24],
  ['PV230', 1],
  ['HN690', 0],
  ['CM420', 0],
  ['Sablo', 20],
  ['QB7', 20],
  ['LR310', 20],
  ['LR350', 20],
]);

/** Machines of the new protocol don't answer where the old one asks for the info: no info means new. */
export function usesNewProtocol(info?: { extId?: string; version?: string }): boolean {
  if (!info) return true;
  const minimum = NEW_PROTOCOL_FROM.get(info.extId ?? '');
  return minimum !== undefined && Number.parseInt(info.version?.split('.')[2] ?? '', 10) >= minimum;
}
