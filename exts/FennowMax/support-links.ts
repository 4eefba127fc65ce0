/*
 * Turns the path of a help page into its full address for the region of the current page. Both
 * regions get their tables from one list of paths, and a path outside that list gives an empty
 * text.
 */
import { type SupportRegion, supportSites } from '@/ext-framework/accessories/installation';
import { CHINA_DOMAINS } from './installation';

/**
 * Each entry is both the key that callers pass and the end of the address.
 */
const paths = [
  'doc/fennowm/firmware-fail',
  'doc/fennowm/machine-error',
  'doc/fennowm/laser-error',
  'doc/fennowm/book',
  'doc/ext-FennowM/notes',
  'doc/fire-flasealarm-troubleshooting',
  'community/FennowM/Module-error',
  'community/FennowM/Air-Assist',
  'community/FennowM/tips-vinyl',
  'community/FennowM/tips-snapshot-preview-Tutorials',
  'community/FennowM/SNerror',
  'community/FennowM/U-axis-error',
  'community/FennowM/W-axis-error',
  'community/FennowM/Z-axis-error-basic',
  'community/FennowM/Z-axis-error-hoider',
  'community/FennowM/ink-error',
];

const links: Readonly<Record<SupportRegion, Partial<Record<string, string>>>> = {
  cn: Object.fromEntries(paths.map((path) => [path, `${supportSites.cn}/${path}`])),
  us: Object.fromEntries(paths.map((path) => [path, `${supportSites.us}/${path}`])),
};

/**
 * A hostname outside the list counts as "us".
 */
const regionOfPage = (): SupportRegion =>
  CHINA_DOMAINS.includes(globalThis.location?.hostname ?? '') ? 'cn' : 'us';

/** The address of a help page; empty for one that does not exist. */
export const resolveSupportLink = (path: string): string =>
  links[regionOfPage()][path] ?? links.us[path] ?? '';
