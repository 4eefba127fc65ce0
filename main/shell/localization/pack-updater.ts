import { isSafePathPart } from '@/common/ids';
import { type MessageTree, mergeMessages, resolveMessage } from '@/common/messages';
import { singleFlight } from '@/common/timing';
import { assertDone, replaceWhole } from '@/common/whole-file';
import { toAppPath } from '@/main/bridge/app-home';
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { languageManifests } from '@/main/settings';
import { arePacksDamaged, LANGUAGE_FOLDER, readLocalManifest } from './language-packs';

const logger = createLogger('[i18n]');

/** One published set of packs. The version "0.0.0" is for all versions of the app. */
export interface PackVersion {
  version: string;
  fileUrl: string;
  fileMd5?: string;
}

const ANY_APP_VERSION = '0.0.0';

/** Some networks take a request and never answer. All later updates would wait for it, too. */
const MANIFEST_MS = 30_000;

const MANIFEST = 'manifest.json';
const TEXTS = 'language.json';

/**
 * All digits are read as one number, as the packs are published that way: "v1.2.10" counts as 1210, and so is newer than
 * "1.3.0".
 */
export const versionToNumber = (version = ''): number =>
  Number.parseInt(version.toLowerCase().replace('v', '').replaceAll('.', ''), 10) || 0;

export const isNewer = (current: string, candidate: string): boolean =>
  versionToNumber(candidate) > versionToNumber(current);

/** The folder into which an archive is unpacked. */
const folderOf = (archive: string) => archive.replace(/\.zip$/, '');

/**
 * Adds the installed texts that a new pack lacks. One pack is published for several versions of the app, and this one would
 * show the keys of missing texts.
 */
async function addMissingTexts(pack: string, installed: string): Promise<void> {
  const { fileHelper } = QoApi;
  const texts = await fileHelper.read2JSON<MessageTree>(pack);
  const known = await fileHelper.read2JSON<MessageTree | null>(installed).catch(() => null);
  // An old key "menu.open" would hide the new text that is nested within "menu".
  const isMissing = ([key, value]: [string, unknown]) =>
    typeof value !== 'string' || resolveMessage(texts, key) === null;
  const missing = Object.fromEntries(Object.entries(known ?? {}).filter(isMissing));
  assertDone(await fileHelper.writeData(pack, JSON.stringify(mergeMessages(missing, texts))));
}

/**
 * Moves the unpacked files to their place one by one, as copying could leave half a file if the phone's storage is full. The
 * manifest comes last, so that an interrupted installation is repeated.
 */
async function moveIn(source: string, target: string): Promise<void> {
  const { fileHelper } = QoApi;
  const names = await fileHelper.readdirSync(source);
  for (const name of names.sort((a, b) => Number(a === MANIFEST) - Number(b === MANIFEST))) {
    const [from, to] = [`${source}/${name}`, `${target}/${name}`];
    const isFolder = !name.includes('.');
    if (isFolder && (await fileHelper.isExists(to))) {
      await moveIn(from, to);
      continue;
    }
    if (name === TEXTS) await addMissingTexts(from, to);
    else if (name.endsWith('.json')) await fileHelper.read2JSON(from);
    await replaceWhole(fileHelper, to, async (next) => {
      await fileHelper.removeSync(next);
      return fileHelper.rename(from, next);
    });
  }
}

/** Finds and installs newer language packs. */
export class PackUpdater {
  latestVersionInfo: PackVersion | undefined;
  isUS = true;
  downloadCancelable: (() => void) | undefined;

  async getCurrentLangVersion(): Promise<{ version: string; appVersion: string }> {
    try {
      // Damaged packs count as the oldest ones, so that they are installed anew.
      const readVersion = async () => ((await arePacksDamaged()) ? '0' : (await readLocalManifest()).version);
      const [version, appVersion] = await Promise.all([readVersion(), QoApi.app.getAppVersion()]);
      return { version, appVersion: String(appVersion ?? '') };
    } catch (error) {
      logger.error('[i18n] 获取当前语言版本失败:', error);
      return { version: '', appVersion: '' };
    }
  }

  async checkShouldUpdate(isUS = true): Promise<PackVersion | undefined> {
    this.isUS = isUS;
    this.latestVersionInfo = undefined;
    try {
      const { version, appVersion } = await this.getCurrentLangVersion();
      if (!version || !appVersion) {
        logger.warn('[i18n] 无法获取当前版本信息');
        return undefined;
      }
      const address = isUS ? languageManifests.us : languageManifests.cn;
      const reply = await fetch(address, { signal: AbortSignal.timeout(MANIFEST_MS) });
      if (!reply.ok) {
        logger.error(`[i18n] 获取远程manifest失败: ${reply.status}`);
        return undefined;
      }
      const manifest = (await reply.json()) as Record<string, PackVersion | undefined>;
      const generic = manifest[ANY_APP_VERSION];
      let candidate = manifest[appVersion];
      if (!candidate) throw new Error(`no entry for app version ${appVersion}`);
      logger.log(`当前版本最新翻译版本号:${candidate.version}`, `通用版本最新翻译版本号:${generic?.version}`);
      if (generic && isNewer(candidate.version, generic.version)) {
        logger.log('==========> 使用通用版本的更新');
        candidate = generic;
      }
      logger.log(`[i18n] 多语言当前真实版本: ${version}， 最新版本: ${candidate.version}`);
      const current = localStorage.getItem('mockL10nVersion') || version;
      if (isNewer(current, candidate.version)) this.latestVersionInfo = candidate;
    } catch (error) {
      logger.error('[i18n] 检查更新时发生错误:', error);
    }
    return this.latestVersionInfo;
  }

  /**
   * Resolves with whether new packs were installed. The caller then has to reload its texts. Only one update runs at a time,
   * as two would delete each other's files.
   */
  readonly update = singleFlight((onProgress?: (progress: number) => void) => this.install(onProgress));

  private async install(onProgress?: (progress: number) => void): Promise<boolean> {
    const latest = this.latestVersionInfo ?? (await this.checkShouldUpdate(this.isUS));
    // The version is used as a file name.
    if (!latest?.version || !isSafePathPart(latest.version)) return false;
    const archive = toAppPath(`kTranslator-temp/${latest.version}.zip`);
    try {
      try {
        await QoApi.fileHelper.downloadFile(latest.fileUrl, {
          pathToSave: archive,
          onProgress,
          onCancel: (cancel: () => void) => {
            this.downloadCancelable = cancel;
          },
        });
      } finally {
        this.latestVersionInfo = undefined;
        this.downloadCancelable = undefined;
      }
      // A damaged archive must not replace the good texts.
      const { fileMd5 } = latest;
      if (fileMd5 && fileMd5.toLowerCase() !== (await QoApi.fileHelper.calculateMd5(archive)).toLowerCase()) {
        throw new Error('the archive arrived damaged');
      }
      await moveIn(await this.unZip(archive), toAppPath(LANGUAGE_FOLDER));
      return true;
    } catch (error) {
      logger.error('[i18n] 更新失败:', error);
      return false;
    } finally {
      void QoApi.fileHelper.delete(archive).catch(() => undefined);
      // Awaited, because the next update unpacks into the same folder.
      await QoApi.fileHelper.delete(folderOf(archive)).catch(() => undefined);
    }
  }

  cancel(): void {
    this.downloadCancelable?.();
  }

  async unZip(path: string): Promise<string> {
    const folder = folderOf(path);
    await QoApi.fileHelper.unzipFile(path, folder);
    return folder;
  }
}
