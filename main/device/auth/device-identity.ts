import type { DeviceIdentity } from '../wire/connector-context';

export type DeviceIdentityResolver = (address: string) => DeviceIdentity | undefined;

let resolver: DeviceIdentityResolver = () => undefined;

/** The device list registers here its function that finds the machine at an address. */
export function setDeviceIdentityResolver(resolve: DeviceIdentityResolver): void {
  resolver = resolve;
}

export function resolveDeviceIdentity(address: string): DeviceIdentity {
  return resolver(address) ?? {};
}
