import type { MessageTree } from '@/common/messages';
import { isRecord } from '@/common/records';
import { TimeoutError, withTimeout } from '@/common/timing';
import { hasWhole } from '@/common/whole-file';
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { DEFAULT_LANGUAGE } from './language-codes';

const logger = createLogger('[i18n]');

export const LANGUAGE_FOLDER = 'main/lang/kTranslator';
/** The file from which the native screens read all English texts. */
export const ENGLISH_COPY = 'language/language_en.json';

export interface SupportedLanguage {
  lang: string;
  label: string;
}

export interface LocalManifest {
  version: string;
  supportLangs: Record<string, { name?: string } | null>;
}

/**
 * No page opens without its texts, and the user may need it to stop a machine. So a lost answer must not take up the whole
 * time limit.
 */
const PATIENCE_MS = 3000;

async function readJson<T>(path: string): Promise<T> {
  const { fileHelper } = QoApi;
  const read = async () => JSON.parse(await fileHelper.readString(path)) as T;
  const first = read();
  return withTimeout(first, PATIENCE_MS).catch((error) => {
    const readAgain = async () => {
      // If the app was closed while it replaced the file, this restores it.
      if (!(await hasWhole(fileHelper, fileHelper.getPath(path)))) throw error;
      return read();
    };
    // A slow phone may still answer the first request.
    const answer = Promise.any([first, readAgain()]).catch(() => first);
    // The phone has answered that the file is missing, which is normal for many languages.
    if (!(error instanceof TimeoutError)) return answer;
    // If the phone's file service doesn't answer, its file server may.
    const fetched = fileHelper.read2Str(fileHelper.getPath(path)).then((text) => JSON.parse(text) as T);
    // Most languages have no customizable texts. A slow phone gets more time to say so, but not forever.
    return Promise.race([answer, fetched.catch(() => withTimeout(answer, PATIENCE_MS))]);
  });
}

const MANIFEST = `${LANGUAGE_FOLDER}/manifest.json`;

export const readLocalManifest = (): Promise<LocalManifest> => readJson(MANIFEST);

/** A phone that loses its power right after an update may keep only half of a file. */
async function isHalf(path: string): Promise<boolean> {
  const { fileHelper } = QoApi;
  try {
    await readJson(path);
    return false;
  } catch (error) {
    // Many languages have no file, which a phone may also answer with an empty text.
    return error instanceof SyntaxError && fileHelper.exists(fileHelper.getPath(path));
  }
}

export async function arePacksDamaged(): Promise<boolean> {
  const manifest = await readLocalManifest().catch(() => undefined);
  const languages = Object.keys(manifest?.supportLangs ?? {});
  const packs = languages.map((lang) => `${LANGUAGE_FOLDER}/${lang}/language.json`);
  return (await Promise.all([MANIFEST, ...packs].map(isHalf))).includes(true);
}

export async function loadSupportedLanguages(): Promise<SupportedLanguage[]> {
  try {
    const { supportLangs } = await readLocalManifest();
    return Object.entries(supportLangs).map(([lang, entry]) => ({ lang, label: entry?.name || lang }));
  } catch (error) {
    logger.error('Failed to fetch manifest.json:', error);
    return [];
  }
}

async function readMessages(path: string): Promise<MessageTree> {
  const messages = await readJson<unknown>(path);
  if (!isRecord(messages)) throw new Error('there are no texts in the file');
  // An empty entry would replace good texts.
  return Object.fromEntries(Object.entries(messages).filter(([, value]) => value !== null)) as MessageTree;
}

async function readPackFile(lang: string, file: string): Promise<MessageTree | undefined> {
  try {
    return await readMessages(`${LANGUAGE_FOLDER}/${lang}/${file}`);
  } catch (error) {
    logger.error(`Failed to fetch ${file} for ${lang}:`, error);
    return undefined;
  }
}

/**
 * English texts are the fallback for all languages. Without them the pages would show the keys, so the native screens' copy
 * is used.
 */
async function readEnglishCopy(): Promise<MessageTree> {
  return readMessages(ENGLISH_COPY).catch(() => ({}));
}

/** The texts of a language. A top-level key in the customisable file replaces the whole entry of the standard file. */
export async function loadLanguagePack(lang: string): Promise<MessageTree> {
  logger.log(`[i18n] Loading language ${lang} from server in production mode`);
  const [standard, customized] = await Promise.all([
    readPackFile(lang, 'language.json'),
    readPackFile(lang, 'customizable.json'),
  ]);
  const texts = standard ?? (lang === DEFAULT_LANGUAGE ? await readEnglishCopy() : {});
  return { ...texts, ...customized };
}
