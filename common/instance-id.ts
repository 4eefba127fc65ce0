/** Older and alternative extension ids, each with the id of the extension that is used. */
export const extIdAliases: Readonly<Record<string, string>> = {
  LR320: 'SabloMax',
  'LR390-CLASS-1': 'LR390',
  'Fennow Max': 'HN690',
  FennowMax: 'HN690',
};

export function canonicalExtId(id?: string): string {
  if (!id) return '';
  return Object.hasOwn(extIdAliases, id) ? extIdAliases[id]! : id;
}

/** Separates the extension id from the serial number. */
export const INSTANCE_KEY_SEPARATOR = ':';

/** The key of a device: `extId:snCode`, or only the extension id while its serial number isn't known. */
export function buildInstanceId<T extends string | undefined>(extId: T, snCode?: string): T | string {
  return extId && snCode ? `${extId}${INSTANCE_KEY_SEPARATOR}${snCode}` : extId;
}

export function splitInstanceId(key?: string): { extId: string; snCode: string } {
  const [extId = '', snCode = ''] = (key ?? '').split(INSTANCE_KEY_SEPARATOR);
  return { extId, snCode };
}

/** Whether two keys belong to the same device. A key without a serial number matches every device of its model. */
export function matchInstanceId(a?: string, b?: string): boolean {
  const left = splitInstanceId(a);
  const right = splitInstanceId(b);
  if (!left.extId || left.extId !== right.extId) return false;
  return !left.snCode || !right.snCode || left.snCode === right.snCode;
}
