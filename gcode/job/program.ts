/*
 * Builds the requests with which the kit writes programs, one for processing and one for framing.
 * Both read the same job folder but name different output files, so framing leaves the job's
 * program in place. The processing request is handed back for the caller to send, while the
 * framing request is sent here and its reply checked.
 */
import type { JobDataParser } from './data-parser';
import { GcodeFileLayout } from './file-layout';
import { assertKitSuccess } from './kit-reply';
import type { JobProcessConfig } from './note';
import type { GcodeRequest, JobPlatform } from './platform';
import { copyCurveSurface, copyCylSurface } from './surface';

/** Names of the native functions that write a program. */
export const GcodeFuncName = {
  DEFAULT_GCODE: 'genGCodeSync',
  M_KNIFE_GCODE: 'FennowMiniGenGCodeSync',
  DEFAULT_CURVE_GCODE: 'genCurveGcodeSync',
  SABLO_MAX_CURVE_GCODE: 'genSliceGCodeSync',
  CYLINDER_CURVE_GCODE: 'genCylCurveGcodeSync',
} as const;

/** The request for a job's program; a curved job first gets the measured surface into its folder. */
export async function createBuildParams(
  platform: JobPlatform,
  processMode: string,
  { curveFunction = GcodeFuncName.DEFAULT_CURVE_GCODE }: JobProcessConfig = {},
): Promise<GcodeRequest> {
  // Without a manifest name the kit takes "manifest.json".
  const request: GcodeRequest = {
    inputDir: GcodeFileLayout.originalDataPath,
    outputFile: GcodeFileLayout.gcodePath,
    funcName: GcodeFuncName.DEFAULT_GCODE,
  };
  switch (processMode) {
    case 'KNIFE_CUT':
    case 'PRINTER_KNIFE_CUT':
      return { ...request, funcName: GcodeFuncName.M_KNIFE_GCODE, toolType: 2 };
    // The copy is awaited, so the surface is in the job folder before the caller can send the
    // request; if it rejects, there is no request. The model's own function takes precedence over
    // the usual one.
    case 'CURVE_PROCESS':
      await copyCurveSurface(platform);
      return { ...request, funcName: curveFunction };
    case 'LASER_CYLINDER_CURVED_SURFACE':
      await copyCylSurface(platform);
      return { ...request, funcName: GcodeFuncName.CYLINDER_CURVE_GCODE };
    default:
      return request;
  }
}

/**
 * Names its own manifest and is the same for every processing mode, so curved and knife jobs are
 * framed alike.
 */
const borderBuildParams: GcodeRequest = {
  inputDir: GcodeFileLayout.originalDataPath,
  manifestName: GcodeFileLayout.borderManifest,
  outputFile: GcodeFileLayout.borderPath,
};

/** Removes the last framing program, so that no machine can frame a job that is gone. */
export async function removeBorderProgram({ fs, appDataPath, logger }: JobPlatform): Promise<void> {
  try {
    await fs.emptyAppDirSync(`${appDataPath}/${GcodeFileLayout.borderPath}`, true);
  } catch (error) {
    // There may be no earlier program, so a failed removal is only logged and framing can go on.
    logger.debug('no framing program to remove', error);
  }
}

export async function buildBorderProgram(parser: JobDataParser): Promise<void> {
  const reply = await parser.generateProgram(borderBuildParams);
  assertKitSuccess(reply, 'The framing program could not be generated');
}
