import { nameSet, type ValueOf } from '@/common/value-set';

/** What an extension runs on; the host constructs every extension with `Mobile`. */
export const Platform = nameSet('PC', 'Mobile', 'Pad');
export type Platform = ValueOf<typeof Platform>;

/** How the device is linked. */
export const ConnectionType = nameSet('ETH', 'WIFI', 'SERIAL', 'USB');
export type ConnectionType = ValueOf<typeof ConnectionType>;

/** The host application: the design application or the mobile app. */
export type AppType = 'vyx' | 'kws';
