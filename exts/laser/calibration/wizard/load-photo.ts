import { withTimeout } from '@/common/timing';
import type { SabloMaxDevice } from '../../device/sablo-max-device';

const LOAD_MS = 8000;

/**
 * The address under which a page can show a picture of the phone. Settles once it can be shown. The caller has to revoke it.
 */
export async function loadPhoto({ fileHelper }: SabloMaxDevice, path: string): Promise<string> {
  const address = URL.createObjectURL(await fileHelper.readBlob(path));
  const image = new Image();
  image.src = address;
  try {
    await withTimeout(image.decode(), LOAD_MS, new Error('Image load timeout'));
    return address;
  } catch (error) {
    URL.revokeObjectURL(address);
    throw error;
  }
}
