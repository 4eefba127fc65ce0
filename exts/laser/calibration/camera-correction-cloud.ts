import { failureRecord } from '@/common/failure-text';
import { isFilled } from '@/common/records';
import { hasWhole, inTurn, isWholeJson, replaceWholeJson } from '@/common/whole-file';
import { readEnvironment } from '@/ext-framework/core/state/environment';
import type { LaserWith } from '../device/laser-with';
import { storeFile } from '../device/store-file';
import { cameraCorrections, storeService } from '../installation';

/* The correction of a machine's camera, on the phone and in the cloud. A hash is stored with it: the cloud's, or a local
   mark as long as only this phone has the file. */

const LOG = '[consistencyCali][cloud]';
/** The cloud has no correction of this machine. */
const NO_RECORD = 30_002;
const LOCAL = 'local-';
/**
 * Every photo of the bed asks the cloud. Some networks never answer, and the questions would take all of the few connections
 * that a browser keeps to a server.
 */
const ANSWER_MS = 60_000;

type CorrectedLaser = LaserWith<'snResourcePath'>;

interface ConsistencyCloudRecord {
  /** The address of the file. */
  calibrationFile: string;
  fileHash?: string;
}

async function callCloud<T>(
  what: 'report' | 'query',
  { search = '', ...init }: RequestInit & { search?: string },
): Promise<T | undefined> {
  const headers = { 'x-auth-static-token': cameraCorrections.staticToken, ...init.headers };
  const address = `${storeService(readEnvironment())}/v2/store/device/calibration/${what}${search}`;
  const response = await fetch(address, { ...init, headers, signal: AbortSignal.timeout(ANSWER_MS) });
  const { code, message, data } = await response.json();
  if (what === 'query' && code === NO_RECORD) return undefined;
  if (code !== 0) throw new Error(`${what} failed: code=${code} message=${message}`);
  return data;
}

const report = (sn: string, calibrationFile: string) =>
  callCloud<{ fileHash?: string }>('report', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ sn, calibrationFile }),
  });

const query = (sn: string) =>
  callCloud<ConsistencyCloudRecord>('query', { search: `?${new URLSearchParams({ sn })}` });

const localMark = () => `${LOCAL}${Date.now()}-${Math.random().toString(36).slice(2, 10).padEnd(8, '0')}`;

/** Names what has failed, for the log and the native screens. */
async function stage<T>(name: string, run: () => Promise<T>): Promise<T> {
  try {
    return await run();
  } catch (error) {
    const { message = String(error) } = (error ?? {}) as { message?: string };
    throw new Error(`[${name}] ${message}`, { cause: error });
  }
}

function uploadConsistencyJson(ext: CorrectedLaser, content: ArrayBuffer, sn: string): Promise<string> {
  const { scene, appKeys } = cameraCorrections;
  const name = `${sn}.json`;
  const file = new File([content], name, { type: 'application/json' });
  const appKey = appKeys[readEnvironment()] ?? appKeys.test_us!;
  return storeFile(ext, file, { scene, appKey, path: name });
}

/** The file by which all photos are corrected. */
const correctionOf = ({ appDataPath, snResourcePath }: CorrectedLaser) =>
  `${appDataPath}/${snResourcePath.consistencyJsonPath}`;

const textOf = (content: AllowSharedBufferSource) => new TextDecoder().decode(content);

async function replaceCorrection(ext: CorrectedLaser, content: Uint8Array): Promise<void> {
  const { fileHelper } = ext;
  // Some networks answer in the store's place with a page of their own, and a full phone may keep half a result.
  if (!isFilled(JSON.parse(textOf(content)))) throw new Error('the file is empty');
  return replaceWholeJson(fileHelper, correctionOf(ext), (part) => fileHelper.writeData(part, content));
}

/** A correction and its mark are changed together, so that no other correction can count as the marked one. */
const changeInTurn = (ext: CorrectedLaser, change: () => Promise<void>) =>
  inTurn(`${correctionOf(ext)} with its mark`, change);

/** Puts the last result to use, and uploads it. If the upload fails, the local mark stays. */
export async function syncConsistencyToCloud(ext: CorrectedLaser): Promise<void> {
  const { fileHelper, deviceInfo, snResourcePath: paths } = ext;
  const sn = deviceInfo.snCode;
  const result = `${ext.appDataPath}/${paths.consistencyTmpJsonPath}`;
  const content = await stage('read-tmp', () => fileHelper.read2Buffer(result));
  await changeInTurn(ext, async () => {
    await stage('write-json', () => replaceCorrection(ext, new Uint8Array(content)));
    await stage('write-hash', () => fileHelper.writeData(paths.consistencyHashPath, localMark()));
  });
  if (!sn) ext.logInfo(`${LOG} 缺少 sn，跳过云同步（本地已保存）`);
  else {
    try {
      const address = await stage('oss-upload', () => uploadConsistencyJson(ext, content, sn));
      const { fileHash } = (await stage('report', () => report(sn, address))) ?? {};
      ext.logInfo(`${LOG} 云同步完成`, { fileHash });
      if (fileHash) await fileHelper.writeData(paths.consistencyHashPath, fileHash);
    } catch (error) {
      ext.logError(`${LOG} 云同步失败（不阻塞校准，本地已保存）`, failureRecord(error));
    }
  }
  // A slow upload may end after the page was closed. By then the user may have the next result, which has to stay.
  const last = await fileHelper.read2Buffer(result).catch(() => undefined);
  if (last && textOf(last) === textOf(content)) await fileHelper.removeSync(result).catch(() => undefined);
}

/** Fails if the mark can't be read: it may be all that protects the correction from the cloud's older file. */
async function readLocal(ext: CorrectedLaser) {
  const { fileHelper } = ext;
  const { consistencyHashPath: mark } = ext.snResourcePath;
  const hash = (await fileHelper.exists(mark)) ? await fileHelper.readString(mark) : '';
  const correction = correctionOf(ext);
  // After a power loss the phone may have kept half of the file, and could no longer correct any photo.
  const exists = (await hasWhole(fileHelper, correction)) && (await isWholeJson(fileHelper, correction));
  return { hash: String(hash ?? '').trim(), exists };
}

/** Takes over another phone's correction, unless this phone has one that the cloud never got. Never fails. */
export async function downloadConsistencyFromCloud(ext: CorrectedLaser): Promise<void> {
  const { fileHelper, deviceInfo, snResourcePath: paths } = ext;
  const sn = deviceInfo.snCode;
  if (!sn) return;
  try {
    // Read before the question: during that, this phone may send the cloud a newer correction.
    const local = await readLocal(ext);
    const record = await query(sn);
    if (!record) return ext.logInfo(`${LOG} 服务端无校准记录`, { sn });
    if (local.exists && local.hash.startsWith(LOCAL)) {
      return ext.logInfo(`${LOG} 本地未同步，跳过下载`, { localHash: local.hash });
    }
    if (local.exists && record.fileHash && record.fileHash === local.hash) {
      return ext.logInfo(`${LOG} 本地与服务端一致，跳过下载`);
    }
    // All corrections have the same address, for which web views would answer with an old copy.
    const signal = AbortSignal.timeout(ANSWER_MS);
    const response = await fetch(record.calibrationFile, { cache: 'no-store', signal });
    if (!response.ok) throw new Error(`fetch failed: ${response.status}`);
    const content = new Uint8Array(await response.arrayBuffer());
    await changeInTurn(ext, async () => {
      // The user may have calibrated the camera meanwhile.
      if ((await readLocal(ext)).hash !== local.hash) return;
      await replaceCorrection(ext, content);
      if (record.fileHash) await fileHelper.writeData(paths.consistencyHashPath, record.fileHash);
      ext.logInfo(`${LOG} 下载完成`, { size: content.length, fileHash: record.fileHash });
    });
  } catch (error) {
    ext.logError(`${LOG} 下载失败（不阻塞）`, failureRecord(error));
  }
}
