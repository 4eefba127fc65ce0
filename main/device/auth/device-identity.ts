export interface DeviceIdentity {
  /** Id of the machine in the cloud. */
  deviceId?: string;
  sn?: string;
}

export type DeviceIdentityResolver = (address: string) => DeviceIdentity | undefined;

let resolver: DeviceIdentityResolver = () => undefined;

/** The device list registers here how it finds the machine at an address. */
export function setDeviceIdentityResolver(resolve: DeviceIdentityResolver): void {
  resolver = resolve;
}

export function resolveDeviceIdentity(address: string): DeviceIdentity {
  return resolver(address) ?? {};
}
