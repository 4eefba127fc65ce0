import {
  type ApiOperation,
  type DeviceApis,
  type DeviceRequest,
  operationOf,
} from '../../contract/device-api';

/** Replaces an operation, and gets the replaced one if the table has it. */
export type ApiOverride<E> = (original: ApiOperation | undefined, ext: E, request?: DeviceRequest) => unknown;

/** Overriding an operation twice wraps the first override. */
export function applyApiOverrides<E extends { apis?: DeviceApis | null }>(
  overrides: Record<string, ApiOverride<E>>,
  ext: E,
): void {
  const { apis } = ext;
  if (!apis) return;
  for (const [name, override] of Object.entries(overrides)) {
    const original = operationOf(apis, name);
    const operation = (request?: DeviceRequest) => override.call(ext, original, ext, request);
    Object.assign(apis, { [name]: operation });
  }
}
