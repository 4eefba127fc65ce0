/*
 * Lets a print run from a prepared folder instead of a drawn design. `copyFixtureToCommon` comes
 * first: it copies the files into the printer's common folder and loads the print parameters,
 * which are remembered outside this module. `applySeededState` then points the print process at
 * the copies, rebuilds the design data from those parameters and completes the print info from the
 * work description. The two share nothing else, so the second relies on what the first has left
 * behind.
 */
import type { PlainRecord } from '@/common/records';
import { filesOf } from '../../printer-core/phone';
import type { FilmPrinter } from '../film-printer';
import { BASE_PROFILE } from '../rip-files/colour-profiles';
import { PrintFile } from '../rip-files/file-names';
import type { WorkDescription } from '../rip-files/print-process-utils';
import { getFixturePrnParam, loadFixturePrnParam } from './form-values';

const FALLBACK_PROFILE = 'CoatedFOGRA27.icc';

/** What a prepared print consists of. Only its description is indispensable. */
const fixtureFiles = [
  PrintFile.WORK,
  PrintFile.PARAMS,
  PrintFile.IMAGE,
  PrintFile.THUMB,
  PrintFile.COLOR_STRIP,
  PrintFile.WHITE_LAYER,
  PrintFile.HEAD,
  BASE_PROFILE,
  'printInfoOut.json',
];

type Log = (text: string) => void;

/** Uses prepared files instead of those that a design would give. */
export async function copyFixtureToCommon(ext: FilmPrinter, input: string, log: Log): Promise<void> {
  const files = filesOf(ext);
  // Trailing slashes go, so that joined paths contain just one: '/a/b//' becomes '/a/b'. A lone
  // '/' ends up empty and is refused like blank input.
  const folder = input.trim().replace(/\/+$/, '');
  if (!folder || !(await files.exists(folder))) {
    throw new Error(`fixture 目录不存在或未填写: ${folder || '(空)'}`);
  }
  const copied: string[] = [];
  const missing: string[] = [];
  // An absent file is only noted in `missing`. An error while copying isn't caught and ends the
  // whole preparation.
  const copy = async (name: string) => {
    const isThere = await files.exists(`${folder}/${name}`);
    if (isThere) await files.copy(`${folder}/${name}`, `${ext.commonPath}/${name}`);
    (isThere ? copied : missing).push(name);
  };
  for (const name of fixtureFiles) await copy(name);
  // Must follow the loop, because the parameters are read from the common folder, where the loop
  // puts them.
  const param = await loadFixturePrnParam(files, ext.commonPath);
  if (param) {
    const precision = JSON.stringify(param.printingPrecision ?? {});
    const profile = param.optionalIccFileName ?? '—';
    log(`[fixture] prn_param.json 加载成功: icc=${profile} precision=${precision}`);
  }
  // Copied apart from the list, since the name of this profile is known only once the parameters
  // are read. An empty name counts as none and passes the choice on to the next source.
  await copy(String(param?.optionalIccFileName || ext.processUtils.getIccName() || FALLBACK_PROFILE));
  log(`fixture → commonPath 已复制 ${copied.length} 个文件: ${copied.join(', ')}`);
  if (missing.length > 0) log(`fixture 缺少（已跳过）: ${missing.join(', ')}`);
  // Checked last, so the log already names everything that was missing when this throws.
  if (!copied.includes(PrintFile.WORK)) throw new Error('缺少 workDes.json，无法继续');
}

/**
 * Only real numbers pass: the text '210' gives 0, not 210.
 */
const toNumber = (value: unknown) => (typeof value === 'number' ? value : 0);
const toText = (value: unknown, fallback = '') => (value ? String(value) : fallback);
const toList = (value: unknown) => (Array.isArray(value) ? value : []);

/** Makes the copied files pass for a design that the canvas has drawn. */
export async function applySeededState(ext: FilmPrinter, log: Log): Promise<void> {
  const { processUtils, commonPath } = ext;
  // Forgetting comes before the new paths are set, so it can't take them away again.
  processUtils.forgetPictures();
  Object.assign(processUtils, {
    previewImagePath: `${commonPath}/${PrintFile.IMAGE}`,
    previewThumbImagePath: `${commonPath}/${PrintFile.THUMB}`,
    whiteLayerImagePath: `${commonPath}/${PrintFile.WHITE_LAYER}`,
    previewColorStripPath: `${commonPath}/${PrintFile.COLOR_STRIP}`,
  });
  const work = await filesOf(ext).read2JSON<Partial<WorkDescription>>(ext.workDesPath);
  const param = getFixturePrnParam();
  // Without loaded parameters the design data stays as it was; paths and print info are still set.
  if (param) {
    const canvasWidth = toNumber(param.canvasWidth);
    const canvasHeight = toNumber(param.canvasHeight);
    processUtils.designImageData = {
      imgName: toText(param.imgName, PrintFile.IMAGE),
      thumbImgName: toText(param.thumbImgName),
      whiteLayerImgName: toText(param.whiteLayerImgName),
      imgNameList: toList(param.imgNameList),
      knife: toList(param.knife),
      canvasWidth,
      canvasHeight,
      x: toNumber(param.x),
      y: toNumber(param.y),
    };
    log(`[fixture] designImageData 已注入: ${canvasWidth}×${canvasHeight}`);
  }
  ext.updateReactiveData('printInfo', printInfoOf(work, (ext.reactiveData.printInfo ?? {}) as PlainRecord));
}

function printInfoOf({ projectInfo, ...work }: Partial<WorkDescription>, known: PlainRecord): PlainRecord {
  // Takes the file's value, then the known one, then 1. Zero counts as absent, so a `pdFileSize`
  // of 0 in the file gives way to a known 12, and these fields never end up as 0.
  const infoOf = (name: 'estimateTime' | 'pdFileSize' | 'totalPdFileNum') =>
    projectInfo?.[name] || known[name] || 1;
  const area = (known.printArea ?? {}) as { width?: number; height?: number };
  // The known info is the base and keeps its other fields. Its area is replaced only if the file
  // has a `projectInfo`, and there `??` lets a width of 0 from the file stand.
  return {
    ...known,
    estimateTime: infoOf('estimateTime'),
    pdFileSize: infoOf('pdFileSize'),
    totalPdFileNum: infoOf('totalPdFileNum'),
    ...(projectInfo && {
      printArea: {
        width: work.canvasWidth ?? area.width ?? 0,
        height: work.canvasHeight ?? area.height ?? 0,
      },
    }),
  };
}
