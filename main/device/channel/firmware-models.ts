import { machineModels, modelOf } from '../models';

/** The model code that a firmware version tells, or the empty text. */
export function modelOfFirmware(version = ''): string {
  const family = String(version).split('.', 2).join('.');
  const model = machineModels.find(({ firmware }) => firmware?.family === family);
  return model?.hostCode ?? model?.extId ?? '';
}

/** Machines of the new protocol don't answer where the old one asks for the info: no info means new. */
export function usesNewProtocol(info?: { extId?: string; version?: string }): boolean {
  if (!info) return true;
  const minimum = modelOf(info.extId)?.firmware?.newProtocolFrom;
  return minimum !== undefined && Number.parseInt(info.version?.split('.')[2] ?? '', 10) >= minimum;
}
