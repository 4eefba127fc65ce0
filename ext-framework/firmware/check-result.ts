import { compareVersion } from '@/common/versions';
import type { ChangeLogEntry, FirmwareCheckResult, FirmwareFile } from '../contract/firmware';
import type { AccessoryFirmwareId } from './accessory-firmware';
import { sumFileSize } from './firmware-query';
import type { FirmwarePackage } from './package-query';
import { compareFirmwareVersion, emptyFirmwareCheckResult, UpdateAdvice } from './package-versions';

export interface OfferContext {
  appVersion: string;
  /** The content id of the machine's own firmware. */
  mainFirmware: string;
  /** Packages that are only offered together with the machine's. */
  extraIds?: readonly string[];
}

/** Whether a package id is that of the machine's own firmware. */
const isMain = (mainFirmware: string, id: string) => mainFirmware.includes(id);

const isForced = ({ advice }: FirmwarePackage) => advice === UpdateAdvice.FORCE;

const checkedOnes = (files: readonly FirmwareFile[]) => files.filter(({ checked }) => checked);

/** The offer of several packages, in the order in which they are installed. Null without packages. */
export function offerOfPackages(
  packages: readonly FirmwarePackage[],
  { appVersion, mainFirmware, extraIds = [] }: OfferContext,
): FirmwareCheckResult | null {
  if (!packages.length) return null;
  const ordinary = packages.filter(({ id }) => !extraIds.includes(id));
  const isChecked = (offered: FirmwarePackage) =>
    isForced(offered) || (ordinary.length === 1 && offered === ordinary[0]);
  const files = packages.map((offered): FirmwareFile => {
    const content = offered.contents?.[0];
    // An empty address would load the app's own page.
    if (!content?.url) throw new Error(`the package ${offered.id} has no file`);
    return { ...content, id: offered.id, advice: isForced(offered), checked: isChecked(offered) };
  });
  const main = packages.filter(({ id }) => isMain(mainFirmware, id));
  return {
    shouldUpdate: true,
    changeLog: packages.map((offered) => ({
      id: offered.id,
      en: offered.description?.en ?? '',
      zh: offered.description?.zh ?? '',
      title: offered.id,
      version: offered.version,
      advice: isForced(offered),
      checked: isChecked(offered),
    })),
    latestVersion: packages.map(({ version }) => version).join(','),
    forceUpdate: packages.some(isForced),
    mainForceUpdate: main.flatMap(({ advice }) => advice).includes(UpdateAdvice.FORCE),
    importantVersion: main.some(({ extra }) => extra?.importantVersion === true),
    appVersionLow: packages.some(({ extra }) => isAppTooOld(appVersion, extra?.minMobileAppVersion)),
    files,
    versionMap: versionsOf(packages.filter(isChecked)),
    extras: packages.flatMap(({ id, extra }) => (extra ? [{ id, ...extra }] : [])),
    totalSize: sumFileSize(checkedOnes(files)),
    finalStep: null,
  };
}

/** Only a text with dots counts as a version. */
function isAppTooOld(appVersion: string, minimum: unknown): boolean {
  return typeof minimum === 'string' && minimum.indexOf('.') > 0 && compareVersion(appVersion, minimum) < 0;
}

const versionsOf = (packages: readonly FirmwarePackage[]) =>
  Object.fromEntries(packages.map(({ id, version }) => [id, version]));

/** The offer of a single package. Null without files. */
export function offerOfPackage(
  offered: FirmwarePackage | undefined,
  appVersion: string,
): FirmwareCheckResult | null {
  if (!offered?.contents?.[0]?.url) return null;
  const { id = '', version = '', contents } = offered;
  // The service sends null for unknown values.
  const extra = offered.extra ?? {};
  const { minMobileAppVersion, ...subVersions } = extra;
  const { en = '', zh = '', title = '' } = offered.description ?? {};
  return {
    shouldUpdate: true,
    changeLog: [{ id, zh, en, title, version }],
    latestVersion: version,
    forceUpdate: isForced(offered),
    importantVersion: extra.importantVersion === true,
    appVersionLow: Boolean(
      minMobileAppVersion && compareFirmwareVersion(appVersion, String(minMobileAppVersion)) < 0,
    ),
    files: contents.map((content) => ({ ...content, id, checked: true })),
    versionMap: { [id]: version },
    subVersions,
    totalSize: sumFileSize(contents),
    finalStep: null,
  };
}

/**
 * Marks what an update installs if nothing is marked yet. That is so for several ordinary packages, and the user isn't asked
 * to choose. Then it is the machine's own firmware, or all packages if that isn't among them.
 */
export function withSomethingChecked(result: FirmwareCheckResult, mainFirmware: string): FirmwareCheckResult {
  const { files = [], changeLog = [] } = result;
  if (!files.length || checkedOnes(files).length) return result;
  const own = files.filter(({ id }) => isMain(mainFirmware, id));
  const chosen = new Set((own.length ? own : files).map(({ id }) => id));
  const mark = <T extends { id: string }>(entry: T) => ({ ...entry, checked: chosen.has(entry.id) });
  const versions = changeLog.filter(({ id }) => chosen.has(id)).map(({ id, version }) => [id, version]);
  const marked = files.map(mark);
  return {
    ...result,
    files: marked,
    changeLog: changeLog.map(mark),
    versionMap: Object.fromEntries(versions),
    totalSize: sumFileSize(checkedOnes(marked)),
  };
}

const sizeOf = (files: readonly FirmwareFile[]) =>
  files.reduce((sum, { fileSize }) => sum + (Number(fileSize) || 0), 0);

/** The offer without some accessories. If only one package is left, it is marked for installation. */
export function excludeAccessoryFirmware(
  result: FirmwareCheckResult | null | undefined,
  ids: readonly string[],
): FirmwareCheckResult | null {
  const isKept = ({ id }: { id?: unknown }) => !ids.includes(String(id));
  const rest = result?.files?.filter(isKept) ?? [];
  if (!result || !rest.length) return null;
  const mark = <T extends { advice?: boolean }>(entry: T) => ({
    ...entry,
    checked: rest.length === 1 || entry.advice === true,
  });
  const files = rest.map(mark);
  const changeLog: ChangeLogEntry[] = Array.isArray(result.changeLog)
    ? result.changeLog.filter(isKept).map(mark)
    : [];
  const versions = Object.entries(result.versionMap ?? {}).filter(([id]) => isKept({ id }));
  return {
    ...result,
    files,
    changeLog,
    versionMap: Object.fromEntries(versions),
    ...(result.extras && { extras: result.extras.filter(isKept) }),
    latestVersion: changeLog
      .map(({ version }) => version)
      .filter(Boolean)
      .join(','),
    totalSize: sizeOf(checkedOnes(files)),
    forceUpdate: changeLog.some(({ advice }) => advice === true),
  };
}

/** The offer for one accessory alone. */
export function pickAccessoryFirmware(
  result: FirmwareCheckResult | null | undefined,
  id: AccessoryFirmwareId,
): Pick<FirmwareCheckResult, 'shouldUpdate' | 'latestVersion' | 'changeLog' | 'files' | 'totalSize'> {
  const isMeant = (entry: { id: string }) => entry.id === id;
  const files = (result?.files ?? []).filter(isMeant).map((file) => ({ ...file, checked: true }));
  if (!result || !files.length) return emptyFirmwareCheckResult();
  const changeLog = (result.changeLog ?? []).filter(isMeant);
  return {
    shouldUpdate: true,
    latestVersion: result.versionMap?.[id] || changeLog[0]?.version || '',
    changeLog,
    files,
    totalSize: sizeOf(files),
  };
}
