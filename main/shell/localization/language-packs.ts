import type { MessageTree } from '@/common/messages';
import { isRecord } from '@/common/records';
import { TimeoutError, withTimeout } from '@/common/timing';
import { hasWhole } from '@/common/whole-file';
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { DEFAULT_LANGUAGE } from './language-codes';

const logger = createLogger('[i18n]');

export const LANGUAGE_FOLDER = 'main/lang/kTranslator';
/** All English texts as the native screens read them. */
export const ENGLISH_COPY = 'language/language_en.json';

export interface SupportedLanguage {
  lang: string;
  label: string;
}

export interface LocalManifest {
  version: string;
  supportLangs: Record<string, { name?: string } | null>;
}

/** No page opens without its texts, and somebody may want to stop a machine: a lost answer must not take its whole limit. */
const PATIENCE_MS = 3000;

async function readJson<T>(path: string): Promise<T> {
  const { fileHelper } = QoApi;
  const read = async () => JSON.parse(await fileHelper.readString(path)) as T;
  const first = read();
  return withTimeout(first, PATIENCE_MS).catch((error) => {
    const readAgain = async () => {
      // The app may have ended while it replaced the file.
      if (!(await hasWhole(fileHelper, fileHelper.getPath(path)))) throw error;
      return read();
    };
    // A slow phone may still answer the first question.
    const answer = Promise.any([first, readAgain()]).catch(() => first);
    // Many languages lack a file, as the phone has said then.
    if (!(error instanceof TimeoutError)) return answer;
    // The phone's file server may answer where its file service is silent.
    const fetched = fileHelper.read2Str(fileHelper.getPath(path)).then((text) => JSON.parse(text) as T);
    return Promise.race([answer, fetched.catch(() => answer)]);
  });
}

export function readLocalManifest(): Promise<LocalManifest> {
  return readJson(`${LANGUAGE_FOLDER}/manifest.json`);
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
  // An empty entry would take the place of good ones.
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

/** The texts that all other languages fall back to must not be missing: without them the pages show their keys. */
async function readEnglishCopy(): Promise<MessageTree> {
  return readMessages(ENGLISH_COPY).catch(() => ({}));
}

/** A language's texts; a top-level key of the customisable file replaces the whole of the standard one. */
export async function loadLanguagePack(lang: string): Promise<MessageTree> {
  logger.log(`[i18n] Loading language ${lang} from server in production mode`);
  const [standard, customized] = await Promise.all([
    readPackFile(lang, 'language.json'),
    readPackFile(lang, 'customizable.json'),
  ]);
  const texts = standard ?? (lang === DEFAULT_LANGUAGE ? await readEnglishCopy() : {});
  return { ...texts, ...customized };
}
