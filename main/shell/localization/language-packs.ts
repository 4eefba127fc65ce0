import type { MessageTree } from '@/common/messages';
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';

const logger = createLogger('[i18n]');

export const LANGUAGE_FOLDER = 'main/lang/kTranslator';

export interface SupportedLanguage {
  lang: string;
  label: string;
}

export interface LocalManifest {
  version: string;
  supportLangs: Record<string, { name: string }>;
}

export async function readLocalManifest(): Promise<LocalManifest> {
  return JSON.parse(await QoApi.fileHelper.readString(`${LANGUAGE_FOLDER}/manifest.json`));
}

export async function loadSupportedLanguages(): Promise<SupportedLanguage[]> {
  try {
    const { supportLangs } = await readLocalManifest();
    return Object.entries(supportLangs).map(([lang, { name }]) => ({ lang, label: name }));
  } catch (error) {
    logger.error('Failed to fetch manifest.json:', error);
    return [];
  }
}

async function readPackFile(lang: string, file: string): Promise<MessageTree> {
  try {
    return JSON.parse(await QoApi.fileHelper.readString(`${LANGUAGE_FOLDER}/${lang}/${file}`));
  } catch (error) {
    logger.error(`Failed to fetch ${file} for ${lang}:`, error);
    return {};
  }
}

/** A language's texts; a top-level key of the customisable file replaces the whole of the standard one. */
export async function loadLanguagePack(lang: string): Promise<MessageTree> {
  logger.log(`[i18n] Loading language ${lang} from server in production mode`);
  const [standard, customized] = await Promise.all([
    readPackFile(lang, 'language.json'),
    readPackFile(lang, 'customizable.json'),
  ]);
  return { ...standard, ...customized };
}
