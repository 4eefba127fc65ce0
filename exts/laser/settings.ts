/**
 * What belongs to an installation and not to the program: addresses, keys and product codes that the lasers'
 * extensions use. `VITE_CLOUD_URL` (see .env) moves all addresses at once.
 */
const CLOUD = import.meta.env.VITE_CLOUD_URL;

/** Short links to the help of each machine. */
export const HELP_LINKS = `${CLOUD}/links`;

/** Release notes and articles. */
export const HELP_CENTRE = `${CLOUD}/help`;

export const helpLink = (path: string) => `${HELP_LINKS}${path}`;

/** Where photos of flames go, as a file of its own for each machine and time. */
export const flamePhotos = {
  scene: 'Orvel-flame-process',
  appKey: 'f7Kq2Zt9Lw4X',
};

/** Editions of the machines that have a safety key, by their `sku`. */
export const safetyKeySkus = {
  SabloMax: ['MXP-K320-A02', 'MXP-K320-B02'],
  LR360: ['MXP-K360-A02', 'MXP-K360-B02'],
};
