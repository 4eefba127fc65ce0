/**
 * Everything that belongs to an installation and not to the program: addresses of outside services and the
 * keys that their accounts were given. `VITE_CLOUD_URL` (see .env) moves the services of all environments
 * at once.
 */
const CLOUD = import.meta.env.VITE_CLOUD_URL;

const ENVIRONMENT_NAMES = ['production', 'production_cn', 'test', 'test_us', 'dev'] as const;
export type EnvironmentName = (typeof ENVIRONMENT_NAMES)[number];

const TEST_SITE_KEY = 'Qm4TzWv9KpXr2YbNc7HdLs1FgJe8UaVo3RiMk5Bt';
const PRODUCTION_SITE_KEY = 'Hv8PqLz3WnTc6YkRb1XsDf9JmGu2EoNa7CiVw4Ke';

function environment(name: EnvironmentName) {
  const base = `${CLOUD}/${name}`;
  const isProduction = name.startsWith('production');
  return {
    request_base_url: `${base}/store`,
    request_common_url: `${base}/common`,
    request_device_url: `${base}/device`,
    sensors_id_key: isProduction ? 'identity_orvel_community_id' : 'identity_orvel_id',
    sensors_serverurl: `${base}/analytics`,
    v2_url: `${base}/custom`,
    app_testflight_url: `${base}/beta`,
    reCaptchaSitekey: isProduction ? PRODUCTION_SITE_KEY : TEST_SITE_KEY,
    passport_url: `${base}/passport`,
    passport_web_url: `${base}/passport-web`,
  };
}

export type EnvironmentConfig = ReturnType<typeof environment>;

export const environmentConfigs: Partial<Record<string, EnvironmentConfig>> & {
  production: EnvironmentConfig;
} = {
  production: environment('production'),
  production_cn: environment('production_cn'),
  test: environment('test'),
  test_us: environment('test_us'),
  dev: environment('dev'),
};

export interface DomainSet {
  /** The device cloud, called with the user's token. */
  orvel: string;
  /** Firmware package queries of the extensions. */
  commonApi: string;
  /** The help page on network set-up. */
  networkDesc: string;
  url: string;
}

function domainSet(name: EnvironmentName): DomainSet {
  const base = `${CLOUD}/${name}`;
  return {
    orvel: `${base}/orvel`,
    commonApi: `${base}/common`,
    networkDesc: `${base}/help/network.html`,
    url: `${base}/orvel`,
  };
}

export const domainSets = {
  prod: domainSet('production'),
  production_cn: domainSet('production_cn'),
  test: domainSet('test'),
  test_us: domainSet('test_us'),
  dev: domainSet('dev'),
};

/** The storage API: in production one address for each area. */
export const apiHostTable = {
  production: { CN: `${CLOUD}/storage/cn`, EU: `${CLOUD}/storage/eu`, US: `${CLOUD}/storage/us` },
  test: `${CLOUD}/test/storage`,
  test_us: `${CLOUD}/test_us/storage`,
  dev: `${CLOUD}/dev/storage`,
};

/**
 * The object stores of uploaded files. `{region}` and `{bucket}` are filled in with what the upload service
 * names, for a store with an address like "https://{region}.example.com/{bucket}".
 */
export const objectStores = {
  /** Of the public addresses. */
  protocol: new URL(CLOUD).protocol,
  oss: `${CLOUD}/objects/{bucket}`,
  s3: `${CLOUD}/objects/{bucket}`,
};

/** Where newer language packs are announced. */
export const languageManifests = {
  us: `${CLOUD}/resource/i18n-upload/t7kApp/client/manifest.json`,
  cn: `${CLOUD}/i18n-upload/t7kApp/client/manifest.json`,
};

/** The cloud captcha of the sign-in page. */
export const cloudCaptcha = {
  scriptUrl: `${CLOUD}/captcha/nvc.js`,
  appkey: 'KQ7M2R0T55XB9WZ3LHCD',
  scene: 'nvc_login',
};

/** Under this domain every machine has a name that spells its LAN address in hexadecimal digits. */
export const DEVICE_DOMAIN = 'device.orvel.local';

/**
 * Agreed with the firmware of the machines: it stands in for the Bluetooth name of a machine without one.
 * `VITE_BLE_DEFAULT_KEY` replaces it, as 32 characters.
 */
export const bleDefaultKey: string =
  import.meta.env.VITE_BLE_DEFAULT_KEY || 'Zk4vQ9tLw2XnB7mHs5RcY8dJf3GpT6aU';
