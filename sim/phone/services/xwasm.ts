import type { NativeService, PhoneContext } from '../service';
import { imageKit } from './xwasm-images';
import { programKit } from './xwasm-programs';

/**
 * The algorithm kit, as far as laser jobs ask for it. Element files and manifests are those of the app's job
 * folder; a result with a `code` other than 0 is a failure.
 */
export const xwasm = (phone: PhoneContext): NativeService => ({ ...imageKit(phone), ...programKit(phone) });
