import { formatTime } from '@/common/local-time';
import { createLogger } from '../../bridge/logger';
import { getFileService, saveFileContent } from '../file/page-files';
import { storage } from './prefixed-storage';

const logger = createLogger('[ProcessParamUtil]');

/** A saved set of parameters. Callers define its fields. */
type ParamSet = Record<string, unknown>;

type FileOperation = 'readProcessParam' | 'writeProcessParam' | 'read2JSON';

/** Undefined if there is no phone. */
function fileOperation<Name extends FileOperation>(name: Name) {
  const files = getFileService();
  return files && (files[name].bind(files) as (typeof files)[Name]);
}

function required<Name extends FileOperation>(name: Name) {
  const operation = fileOperation(name);
  if (!operation) throw new Error(`ProcessParamUtil.${name} is not a function`);
  return operation;
}

/** Logs the outcome of the task and passes it on. */
async function logged<T>(operation: string, task: Promise<T>): Promise<T> {
  try {
    const result = await task;
    logger.log(`=> ${operation} success`, result);
    return result;
  } catch (error) {
    logger.error(`=> ${operation} fail`, error);
    throw error;
  }
}

/** The user's saved processing parameters, in a file on the phone. Without a phone, a copy in the page is used. */
export const ProcessParamUtil = {
  /** Not enforced here, but by the callers. */
  MAX_PARAMS_NUM: 30,
  LOCAL_KEY: 'MY_PROCESSING_TYPE_DATA',
  SUPPORT_LINK: `${import.meta.env.VITE_CLOUD_URL}/project/custom-parameter`,
  FILE_NAME: 'process_param.json',

  // The phone's file operations, for extensions that read and write parameter sets themselves.
  get readProcessParam() {
    return fileOperation('readProcessParam');
  },
  get writeProcessParam() {
    return fileOperation('writeProcessParam');
  },
  get read2JSON() {
    return fileOperation('read2JSON');
  },
  saveFile: saveFileContent,

  /** The name of an exported file. */
  get savePath(): string {
    return `${formatTime(new Date(), 'YYYY-MM-DD-HH-mm-ss')}.json`;
  },

  async getProcessParam(): Promise<ParamSet[]> {
    const saved = getFileService() && (await this.getFileProcessParam());
    return Array.isArray(saved) ? saved : this.getLocalProcessParam();
  },

  setProcessParam(list: ParamSet[]): Promise<void> {
    return this.setFileProcessParam(list);
  },

  getLocalProcessParam(): ParamSet[] {
    const list = storage().get<unknown>(this.LOCAL_KEY);
    return Array.isArray(list) ? list : [];
  },

  setLocalProcessParam(list: ParamSet[]): void {
    localStorage.setItem(this.LOCAL_KEY, JSON.stringify(list));
  },

  /** An empty record if the file is missing. */
  async getFileProcessParam(): Promise<unknown> {
    return logged('getFileProcessParam', required('readProcessParam')(this.FILE_NAME));
  },

  /** Never fails. Errors are only logged. */
  async setFileProcessParam(list: ParamSet[]): Promise<void> {
    const files = getFileService();
    if (!files) return;
    await logged('setFileProcessParam', files.replaceJSON(this.FILE_NAME, list)).catch(() => undefined);
  },

  async exportProcessParamFile(list: ParamSet[]): Promise<unknown> {
    const filters = [{ name: 'processParam', extensions: ['json'] }];
    const saving = saveFileContent(this.savePath, JSON.stringify(list), false, { filters });
    return logged('exportProcessParamFile', saving);
  },

  async readFileData(path: string): Promise<unknown> {
    return logged('readFileData', required('read2JSON')(path));
  },
};
