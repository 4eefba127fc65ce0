/** Addresses that depend on the installation, such as that of the support. */
const CLOUD = import.meta.env.VITE_CLOUD_URL;

export const SUPPORT_EMAIL = 'support@orvel.test';

/** A page of the printers' documentation. */
export const printerHelp = (path: string) => `${CLOUD}/links/us${path}`;
