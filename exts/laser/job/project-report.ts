import { failureText } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { assertStillFree } from '@/ext-framework/processing/delivery/assert-still-free';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { packagePath } from './job-package';

export interface ReportData {
  evaluateData?: unknown;
  /** Replaces fields that the app would fill in. */
  meta?: Record<string, unknown>;
  /** Further fields of the report. */
  extra?: Record<string, unknown>;
}

export interface ProjectPackage extends Omit<ReportData, 'extra'> {
  extraReportFields?: Record<string, unknown>;
  /** The path of the project file on the phone. */
  vyxPath?: string;
  /** Also sends the job package. */
  includeXf?: boolean;
  onProgress?(percent: number, step: string): void;
}

export interface PackageResult {
  ok: boolean;
  /** The names of the files that the machine has. */
  uploaded: string[];
  /** The report was only written on the phone. */
  localOnly?: true;
  error?: string;
}

export async function writeProjectReportData(
  ext: SabloMaxDevice,
  { evaluateData, meta, extra }: ReportData,
): Promise<string> {
  const { projectName, projectId } = ext.appContext as { projectName?: string; projectId?: string };
  const { id: extId, deviceInfo, snResourcePath, appDataPath } = ext;
  const known = {
    extId,
    snCode: deviceInfo.snCode,
    savedAt: new Date().toISOString(),
    projectName,
    projectId,
  };
  const report = JSON.stringify({ evaluateData, meta: { ...known, ...meta }, ...extra }, null, 2);
  await ext.fileHelper.writeData(`${appDataPath}/${snResourcePath.reportDataPath}`, report);
  return report;
}

interface Step {
  name: string;
  send(): Promise<string>;
}

/** Never fails: the answer tells which files the machine has. */
export async function uploadProjectPackage(
  ext: SabloMaxDevice,
  logger: Logger,
  {
    extraReportFields,
    vyxPath,
    includeXf,
    onProgress,
    signal,
    ...report
  }: ProjectPackage & { signal: AbortSignal },
): Promise<PackageResult> {
  const uploaded: string[] = [];
  try {
    const text = await writeProjectReportData(ext, { ...report, extra: extraReportFields });
    const { uploadReportData, uploadProjectVyx, uploadGcode } = ext.apis!;
    if (!ext.useNewProtocol || !uploadReportData) {
      if (ext.useNewProtocol) {
        logger.error('[processor] uploadProjectPackage: apis 缺少 uploadReportData，已仅落盘');
      } else {
        logger.log('[processor] uploadProjectPackage: 旧协议未接统一项目包上传，已完成本地 reportData 落盘');
      }
      onProgress?.(100, 'localOnly');
      return { ok: true, uploaded, localOnly: true };
    }

    const steps: Step[] = [
      {
        name: 'reportData',
        async send() {
          await uploadReportData({ data: new Blob([text], { type: 'application/json' }) });
          return 'reportData.json';
        },
      },
    ];
    if (vyxPath && uploadProjectVyx && (await ext.fileHelper.exists(vyxPath))) {
      const filename = vyxPath.split('/').at(-1) || 'project.vyx';
      steps.push({
        name: 'projectVyx',
        async send() {
          const data = new Blob([await ext.fileHelper.read2Buffer(vyxPath)]);
          await uploadProjectVyx({ data, params: { filename, filetype: 1 } });
          return filename;
        },
      });
    }
    const { sent } = ext.programs;
    const xfPath = sent && packagePath(ext, sent);
    if (includeXf && xfPath && (await ext.fileHelper.exists(xfPath))) {
      steps.push({
        name: 'xf',
        async send() {
          const data = await ext.fileHelper.readBlob(xfPath);
          signal.throwIfAborted();
          assertStillFree(ext);
          await uploadGcode!({ data, signal });
          return 'orvel.xf';
        },
      });
    }
    for (const { name, send } of steps) {
      uploaded.push(await send());
      onProgress?.(Math.round((uploaded.length / steps.length) * 100), name);
    }
    onProgress?.(100, 'done');
    return { ok: true, uploaded };
  } catch (error) {
    logger.error('[processor] uploadProjectPackage failed', error);
    return { ok: false, uploaded, error: failureText(error) };
  }
}
