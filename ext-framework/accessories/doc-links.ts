/*
 * Joins a table of page paths with the support site of each region, once on loading. A lookup then
 * reads the environment at each call, turns it into a region and takes the finished address from
 * that region's table.
 */
import { readEnvironment } from '../core/state/environment';
import { type SupportRegion, supportSites } from './installation';

/**
 * The keys make up AccessoryDoc, so a page that is added here gets an address on both sites.
 */
const paths = {
  docBluetoothAccessoryConnection: '/doc/bluetoothaccessory/connection',
  docVentraMLifetime: '/doc/VentraM/Lifetime',
  ventraSetLevel: '/doc/VentraO/set-level',
  docGeneralAccessoryDisplay: '/doc/general/accessory-display',
  docVentraFilterPurchase: '/doc/Ventra/filterpurchase',
  supportVentraMStalled: '/support/VentraM/stalled',
  supportVentraStalled: '/support/Ventra/stalled',
  docVentraMFilterPurchase: '/doc/VentraM/filterpurchase',
  supportIvrenProtective: '/support/Ivren/protective',
  supportIvren3Stalled: '/support/Ivren-2.0/Stalled',
  docTolkIntroduction: '/doc/tolk/introduction',
  docHotStampingPenIntroduction: '/support/hq/introduction',
  docOmnibaseIntroduction: '/support/Omnibase/introduction',
  docFlamgardProIntroduction: '/support/flamgardset/introduction',
  docGrennGasCylinder: '/doc/Grenn/gas-cylinder',
  docBackpackPurifierIntroduction: '/support/VentraPack/introduction',
  docVentraMiniIntroduction: '/support/VentraMini/introduction',
};
export type AccessoryDoc = keyof typeof paths;

/**
 * The cast is needed because Object.fromEntries forgets which keys it was given.
 */
const linksOf = (site: string) =>
  Object.fromEntries(Object.entries(paths).map(([key, path]) => [key, site + path])) as Record<
    AccessoryDoc,
    string
  >;

const us = linksOf(supportSites.us);

/** Some pages exist on one site only. */
export const accessoryDocLinks: Readonly<Record<SupportRegion, Readonly<Record<AccessoryDoc, string>>>> = {
  cn: { ...linksOf(supportSites.cn), docOmnibaseIntroduction: us.docOmnibaseIntroduction },
  us,
};

/** Chosen by the environment in which the app runs. */
export function accessoryDocRegion(): SupportRegion {
  // Every other environment, including one added later, gets the us site.
  return ['test', 'production_cn'].includes(readEnvironment()) ? 'cn' : 'us';
}

export function getAccessoryDocUrl(key: AccessoryDoc): string | undefined {
  // With production_cn, for example, docOmnibaseIntroduction leads to the us site, since the cn
  // table borrows that entry.
  return accessoryDocLinks[accessoryDocRegion()][key] ?? accessoryDocLinks.us[key];
}
