import { machineModels, modelOf } from '../models';

/** The model code that belongs to a firmware version, or the empty text. */
export function modelOfFirmware(version = ''): string {
  const family = String(version).split('.', 2).join('.');
  const model = machineModels.find(({ firmware }) => firmware?.family === family);
  return model?.hostCode ?? model?.extId ?? '';
}

/** Machines of the new protocol don't answer the old protocol's question for the info, so no info means new. */
export function usesNewProtocol(info?: { extId?: string; version?: string }): boolean {
  if (!info) return true;
  const minimum = modelOf(info.extId)?.firmware?.newProtocolFrom;
  return minimum !== undefined && Number.parseInt(info.version?.split('.')[2] ?? '', 10) >= minimum;
}
