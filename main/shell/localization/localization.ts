import { stdin_default$14 as enUS, Locale } from '@ovd/ui';
import { createI18n } from 'vue-i18n';
import {
  type MessageTree,
  mergeMessages,
  removeEmptyStringValues,
  removeKeysFromBuiltInData,
  resolveMessage,
} from '@/common/messages';
import { replaceWhole } from '@/common/whole-file';
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { kitLocalePacks } from './kit-locales';
import { DEFAULT_LANGUAGE, mapToFullLanguageCode, resolveLanguage } from './language-codes';
import {
  ENGLISH_COPY,
  loadLanguagePack,
  loadSupportedLanguages,
  type SupportedLanguage,
} from './language-packs';
import { toReadableMessage } from './message-syntax';
import { isNewer, PackUpdater, type PackVersion, versionToNumber } from './pack-updater';

const logger = createLogger('[i18n]');

const LANGUAGE_KEY = 'LANG_KEY';
const BUILD_VERSION_KEY = 'last_app_build_version';

type Packs = Record<string, MessageTree>;

export interface LocalizationOptions {
  extraLangs?: Packs;
}

function createInstance(locale: string, messages: Packs) {
  const textsOf = (lang: string) => i18n.global.getLocaleMessage(lang);
  // A text may link to another one. If the language lacks that, the English one is used, and may link back.
  const find = (link: string): unknown =>
    resolveMessage(textsOf(i18n.global.locale.value), link) ??
    resolveMessage(textsOf(DEFAULT_LANGUAGE), link);
  const i18n = createI18n({
    legacy: false,
    globalInjection: true,
    locale,
    fallbackLocale: DEFAULT_LANGUAGE,
    missingWarn: false,
    fallbackWarn: false,
    messageResolver(tree, key) {
      const found = resolveMessage(tree, key);
      return (typeof found === 'string' ? toReadableMessage(found, find) : found) as never;
    },
    messages: messages as never,
  });
  return i18n;
}

type I18nInstance = ReturnType<typeof createInstance>;

/** The user's language and all texts: those of the host, of the extensions, and those supplied from outside. */
class Localization {
  i18n: I18nInstance | undefined;
  supportLangs: SupportedLanguage[] = [];
  readonly nativeLanguagePath = 'language/language.json';
  readonly defaultNativeLanguagePath = ENGLISH_COPY;
  // Pages of other modules use these functions from here.
  readonly mapToFullLanguageCode = mapToFullLanguageCode;
  readonly removeEmptyStringValues = removeEmptyStringValues;
  readonly versionToNumber = versionToNumber;
  readonly compareVersions = isNewer;
  private readonly packs = new PackUpdater();
  private basePacks: Packs = {};
  private options: LocalizationOptions = {};
  private readonly extMessages: Packs = {};
  private otherLocalMessages: Packs = {};
  /** The language whose texts are still being loaded. */
  private chosen = '';
  private changes = 0;

  get local(): string {
    const asked = localStorage.getItem(LANGUAGE_KEY) || navigator.language || DEFAULT_LANGUAGE;
    return resolveLanguage(
      asked,
      this.supportLangs.map(({ lang }) => lang),
    );
  }

  isSupportLangIncludesProp(lang: string): boolean {
    return this.supportLangs.some((supported) => supported.lang === lang);
  }

  isChinese(): boolean {
    return ['zh', 'zh-CN'].includes(this.local);
  }

  /** The text of a message key in the current language, or the key itself if there is none. */
  text(key: string, params: Record<string, unknown> = {}): string {
    const global = this.i18n?.global as unknown as { t(key: string, params: object): string } | undefined;
    return global?.t(key, params) || key;
  }

  async setup(options: LocalizationOptions = {}): Promise<I18nInstance> {
    this.options = { ...this.options, ...options };
    this.supportLangs = await loadSupportedLanguages();
    const { local } = this;
    const [english, own] = await Promise.all([
      this.getLocalMessages(DEFAULT_LANGUAGE),
      local === DEFAULT_LANGUAGE ? undefined : this.getLocalMessages(local),
    ]);
    void this.writeDefaultPackForNewBuild(english);
    this.basePacks = { [DEFAULT_LANGUAGE]: english, ...(own && { [local]: own }) };
    this.i18n = createInstance(local, this.basePacks);
    this.setHtmlLang(local);
    // If there is no pack for the phone's language, the native screens get the English texts, too. If it only can't be read,
    // they keep what they have.
    const isUnknown = this.supportLangs.length > 0 && !this.isSupportLangIncludesProp(local);
    const hasTexts = !isUnknown || Object.keys(own ?? {}).length > 0;
    const [texts, lang] = hasTexts ? [own ?? english, local] : [english, DEFAULT_LANGUAGE];
    void this.updateLanguageToNative(texts, this.nativeLanguagePath, lang);
    this.setOvdLocale(local);
    return this.i18n;
  }

  async getLocalMessages(lang: string): Promise<MessageTree> {
    return mergeMessages(await loadLanguagePack(lang), this.options.extraLangs?.[lang]);
  }

  /** Changes the language. Missing texts are shown in English. If this is called several times, the last call wins. */
  async updateLocal(lang: string): Promise<string> {
    this.chosen = lang;
    const change = ++this.changes;
    const local = await this.getLocalMessages(lang);
    if (change !== this.changes) return lang;
    this.chosen = '';
    const other = this.otherLocalMessages[lang];
    void this.updateLanguageToNative(mergeMessages(local, other), this.nativeLanguagePath, lang);
    this.setMessages(lang, mergeMessages(this.basePacks[lang], local, this.extMessages[lang], other));
    this.setHtmlLang(lang);
    this.setOvdLocale(lang);
    localStorage.setItem(LANGUAGE_KEY, lang);
    return lang;
  }

  /** Adds the texts of a loaded extension. They stay available when the language changes. */
  updateExtLocalFile(packs: Packs): void {
    for (const [lang, pack] of Object.entries(packs)) {
      this.concatMessages(lang, pack);
      this.extMessages[lang] = mergeMessages(this.extMessages[lang], pack);
    }
  }

  /** Replaces the texts that were supplied from outside. Those of `lang` are also used for English. */
  async updateOtherLocalFile(packs: Packs | undefined, lang?: string): Promise<void> {
    if (!packs || Object.keys(packs).length === 0) return;
    for (const [known, pack] of Object.entries(this.otherLocalMessages)) this.cleanMessages(known, pack);
    const cleaned = removeEmptyStringValues(packs);
    const fallback = cleaned[lang || DEFAULT_LANGUAGE];
    if (fallback) this.concatMessages(DEFAULT_LANGUAGE, fallback);
    for (const [own, pack] of Object.entries(cleaned)) this.concatMessages(own, pack);
    this.otherLocalMessages = cleaned;
    try {
      await Promise.all([
        this.writeJsonToNative(this.getMessages(DEFAULT_LANGUAGE), this.defaultNativeLanguagePath),
        this.writeJsonToNative(this.getMessages(this.local), this.nativeLanguagePath),
      ]);
      await QoApi.openNative.updateLanguageType(this.local);
    } catch (error) {
      logger.error('更新原生失败 ======>', error);
    }
  }

  concatMessages(lang: string, pack: MessageTree): MessageTree {
    return this.setMessages(lang, mergeMessages(this.getMessages(lang), pack));
  }

  cleanMessages(lang: string, pack: MessageTree): void {
    this.setMessages(lang, removeKeysFromBuiltInData(this.getMessages(lang), pack));
  }

  setHtmlLang(lang = ''): void {
    document.documentElement.lang = lang;
    if (this.i18n) this.i18n.global.locale.value = lang;
  }

  setOvdLocale(lang: string): void {
    const code = mapToFullLanguageCode(lang);
    logger.log('setOvdLocale', lang, code);
    Locale.use(code, kitLocalePacks[code] ?? enUS);
  }

  async writeJsonToNative(messages: MessageTree, path: string): Promise<void> {
    if (Object.keys(messages).length === 0) throw new Error('languages is empty');
    const { fileHelper } = QoApi;
    const text = JSON.stringify(messages);
    const file = fileHelper.getPath(path);
    const write = (part: string) => fileHelper.writeDataToNative(part, text);
    for (let triesLeft = 2; ; triesLeft--) {
      try {
        // Written to a new file first: if the phone's storage is full, the native screens would lose half of their texts.
        return await replaceWhole(fileHelper, file, write);
      } catch (error) {
        // The app's three web views may write at the same time, and delete each other's new files.
        if (!triesLeft || (await fileHelper.exists(file))) throw error;
      }
    }
  }

  async updateLanguageToNative(
    messages: MessageTree,
    path: string,
    lang: string,
    notify = true,
  ): Promise<void> {
    try {
      await this.writeJsonToNative(messages, path);
      if (notify) await QoApi.openNative.updateLanguageType(lang);
    } catch (error) {
      logger.error('updateLanguageToNative error======>', error);
    }
  }

  getCurrentLangVersion(): Promise<{ version: string; appVersion: string }> {
    return this.packs.getCurrentLangVersion();
  }

  /** The newest version that the last check has found. */
  get latestVersionInfo(): PackVersion | undefined {
    return this.packs.latestVersionInfo;
  }

  unZip(path: string): Promise<string> {
    return this.packs.unZip(path);
  }

  checkShouldUpdate(isUS?: boolean): Promise<PackVersion | undefined> {
    return this.packs.checkShouldUpdate(isUS);
  }

  /** Cancels a running download of packs. */
  cancel(): void {
    this.packs.cancel();
  }

  /** Installs newer packs if there are any, and uses their texts at once. */
  async update(onProgress?: (progress: number) => void): Promise<boolean> {
    if (!(await this.packs.update(onProgress))) return false;
    const supported = await loadSupportedLanguages();
    if (supported.length > 0) this.supportLangs = supported;
    else logger.error('[i18n] 更新支持的语言列表失败:');
    void this.updateLocal(this.chosen || this.local);
    logger.log('[i18n] 更新完成');
    return true;
  }

  /** With a new build of the app, the native screens need the English texts before they open any page. */
  private async writeDefaultPackForNewBuild(english: MessageTree): Promise<void> {
    try {
      const build = String(await QoApi.app.getAppBuildVersion());
      if (build === localStorage.getItem(BUILD_VERSION_KEY)) return;
      await this.writeJsonToNative(english, this.defaultNativeLanguagePath);
      localStorage.setItem(BUILD_VERSION_KEY, build);
    } catch (error) {
      logger.error('updateLanguageToNative error======>', error);
    }
  }

  private getMessages(lang: string): MessageTree {
    return (this.i18n?.global.getLocaleMessage(lang) ?? {}) as MessageTree;
  }

  private setMessages(lang: string, messages: MessageTree): MessageTree {
    this.i18n?.global.setLocaleMessage(lang, messages as never);
    return messages;
  }
}

export const localization = new Localization();
