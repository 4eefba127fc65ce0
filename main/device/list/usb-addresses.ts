/** The fixed addresses that machines have on the USB link to a phone. */
export const ANDROID_USB_ADDRESSES = ['172.25.3.1', '201.234.3.1'];
export const IOS_USB_ADDRESSES = ['172.25.4.1', '201.234.4.1'];

type Check = (address: string) => Promise<boolean>;

export interface UsbChecks {
  isAndroid: boolean;
  ping: Check;
  /** Whether the machine's own HTTP port answers. */
  hasMachineInfo: Check;
}

async function answers(address: string, checks: Check[]): Promise<boolean> {
  for (const check of checks) if (await check(address).catch(() => false)) return true;
  return false;
}

/** The first of the fixed addresses at which a machine answers, or the empty text. */
export async function findUsbAddress({ isAndroid, ping, hasMachineInfo }: UsbChecks): Promise<string> {
  const checksOf = (address: string) => {
    if (!isAndroid) return [ping];
    return address === ANDROID_USB_ADDRESSES[0] ? [ping, hasMachineInfo] : [hasMachineInfo, ping];
  };
  const candidates = (isAndroid ? ANDROID_USB_ADDRESSES : IOS_USB_ADDRESSES).map(async (address) => {
    if (await answers(address, checksOf(address))) return address;
    throw new Error('no answer');
  });
  return Promise.any(candidates).catch(() => '');
}
