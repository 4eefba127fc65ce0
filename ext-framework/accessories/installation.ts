/** Addresses that depend on the installation: the documentation and the support site of each region. */
const CLOUD = import.meta.env.VITE_CLOUD_URL;

export const supportSites = { cn: `${CLOUD}/links/cn`, us: `${CLOUD}/links/us` };
export type SupportRegion = keyof typeof supportSites;
