/**
 * What belongs to an installation and not to the program: addresses, keys and product codes that the lasers'
 * extensions use. `VITE_CLOUD_URL` (see .env) moves all addresses at once.
 */
const CLOUD = import.meta.env.VITE_CLOUD_URL;

/** Short links to the help of each machine. */
const HELP_LINKS = `${CLOUD}/links`;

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
  'LR390-CLASS-4': ['P1039000401', 'P1039000402'],
};

/** The address of the maker's shop, which also stores files of single machines. */
export const storeService = (environment: string) => `${CLOUD}/${environment}/store`;

/** The model by which the phone finds the holes of a bed. */
export const holeModel = `${CLOUD}/models/lr390_hole_unet.onnx`;

/** Where the correction of each machine's camera is stored, and the key for each environment. */
export const cameraCorrections = {
  scene: 'consistency-calibration',
  appKeys: {
    dev: 'h3Vn8Rc1Xk6D',
    test: 'b9Ty4Qm7Ws2P',
    test_us: 'k5Jd1Gz8Nf3L',
    production: 'r7Hw2Bx9Uc4M',
    production_cn: 'e6Pa3Ks5Yv8T',
  } as Partial<Record<string, string>>,
  /** With this token, the machine's record can be read and written without a signed-in user. */
  staticToken: 'c4Mf9Zq2Ej',
};
