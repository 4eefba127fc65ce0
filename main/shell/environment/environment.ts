/*
 * Keeps the name of the chosen environment in localStorage and derives the settings, the domains
 * and the storage host from it. Each function asks getEnv anew, so a switch takes effect at the
 * next read. getDomain also writes the environment, its area and the cookie settings into the
 * shared accountClient. getVYXStorage reads that area, so after a switch to `production_cn`
 * getDomain has to run first.
 */
import {
  apiHostTable,
  type DomainSet,
  domainSets,
  type EnvironmentConfig,
  environmentConfigs,
} from '@/main/settings';
import { type AccountClient, accountClient } from './account-client';

const ENV_KEY = 'testEnv';

export function getEnv(): string {
  return localStorage.getItem(ENV_KEY) || 'production';
}

/** The new environment is used as soon as an address is read again. Nothing is reloaded. */
export function setEnv(name: string): void {
  if (!name || name === 'production') localStorage.removeItem(ENV_KEY);
  else localStorage.setItem(ENV_KEY, name);
}

export function isCN(): boolean {
  // Goes by the environment's name and not by accountClient.area: `test`, `dev` and
  // `production_cn` give true.
  return !['production', 'test_us'].includes(getEnv());
}

function currentConfig(): EnvironmentConfig {
  // A stored name without settings of its own gets those of production.
  return environmentConfigs[getEnv()] ?? environmentConfigs.production;
}

/** Always returns the values of the environment that is chosen at the time of reading. */
export const envConfig = new Proxy({} as EnvironmentConfig, {
  get: (_, key) => Reflect.get(currentConfig(), key),
  has: (_, key) => Reflect.has(currentConfig(), key),
  ownKeys: () => Reflect.ownKeys(currentConfig()),
  // Object.keys and spreading need this besides ownKeys. As the proxy's target is an empty object,
  // the engine throws a TypeError for any descriptor that isn't configurable.
  getOwnPropertyDescriptor: (_, key) => Reflect.getOwnPropertyDescriptor(currentConfig(), key),
});

export interface EnvironmentDomain {
  domain: DomainSet;
  LOCAL_MATERIALS: string;
  client: AccountClient;
}

const DOMAINS: Record<
  string,
  Pick<AccountClient, 'area' | 'env'> & { domain: DomainSet; materials: string }
> = {
  test: { domain: domainSets.test, materials: 'localMaterials_testEnv', area: 'CN', env: 'TEST' },
  test_us: { domain: domainSets.test_us, materials: 'localMaterials_testUSEnv', area: 'US', env: 'TEST' },
  dev: { domain: domainSets.dev, materials: 'localMaterials_devEnv', area: 'CN', env: 'DEV' },
  production_cn: {
    domain: domainSets.production_cn,
    materials: 'localMaterials_production_cnEnv',
    area: 'CN',
    env: 'PROD',
  },
};

/**
 * 525,600 minutes, which is one year of 365 days.
 */
const COOKIE_MINUTES = 60 * 24 * 365;

export function getDomain(): EnvironmentDomain {
  const chosen = DOMAINS[getEnv()];
  accountClient.cookieConfig = {
    sameSite: 'None',
    secure: true,
    lifetime: COOKIE_MINUTES,
    domain: `.${accountClient.getRootDomain()}`,
  };
  accountClient.env = chosen?.env ?? 'PROD';
  // In production the area stays as it was chosen before, as an account doesn't move with the environment.
  if (chosen) accountClient.area = chosen.area;
  return {
    domain: chosen?.domain ?? domainSets.prod,
    LOCAL_MATERIALS: chosen?.materials ?? 'localMaterials',
    client: accountClient,
  };
}

export function getVYXStorage(): string {
  const env = getEnv();
  if (env === 'test' || env === 'test_us' || env === 'dev') return apiHostTable[env];
  return apiHostTable.production[accountClient.area];
}

export function getLocalUToken(): string {
  return localStorage.getItem('uToken') ?? '';
}
