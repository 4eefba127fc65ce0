/**
 * Builds the preset object that `migrateUserConfigIfNeeded` writes as JSON into the printer's
 * folder. A folder that already holds this `version` is left alone, so an edited preset reaches it
 * only when `version` is raised as well. The constants above the export are shared between
 * entries, and an edit to one changes each entry that refers to it. `rows` makes the offset
 * tables, 4 rows of 12 equal values, with a separate array for each row, so that setting one cell
 * does not change the others.
 */
const rows = <T>(value: T): T[][] => Array.from({ length: 4 }, () => new Array<T>(12).fill(value));

/**
 * Goes into each preset that names a `precision`, for white and varnish alike, so one edit here
 * switches them all. The entries of `coverParas` do not carry it.
 */
const printMode = 0;

/**
 * Varnish presets spell the direction key with `Varnish`, white ones with `White`. The object has
 * no declared type, so the compiler does not notice a key copied from the wrong kind.
 */
const sandBlasting = {
  precision: { x: 720, y: 1440 },
  printMode,
  isSplit720dpi: true,
  uvVarnishStabilizeDirection: 2,
  uvLightPower: 500,
  eclosion: 100,
};

/**
 * Serves both 'mirrorSurface' and 'goldStamping', which therefore change together; give one of
 * them its own object before tuning it alone. Unlike `sandBlasting`, it sets two light powers, 10
 * while printing and 800 afterwards, in place of a single `uvLightPower`.
 */
const mirrorSurface = {
  precision: { x: 720, y: 1440 },
  printMode,
  isSplit720dpi: false,
  uvVarnishStabilizeDirection: 1,
  uvPrintingLightPower: 10,
  uvAfterPrintLightPower: 800,
  eclosion: 100,
};

/** Presets of the printer's raster image processor, which finds them by their descriptions. Even blanks matter there. */
export const ripUserConfig = {
  version: '1.0.14',
  userConfig: {
    public: {
      isSplit720dpi: true,
      isSplit720dpiDTG: false,
      isLayerPrintYOffset: true,
      isCompensateChannelYOffset: true,
      halfToningType: 'FLOYD_TYPE',
      imageProcessBitDepth: 32,
      isContinuousStepping: true,
      forceLegacyColorToConfiguredSingleDot: false,
      printWidthScale: 1,
      highDropModeSpeed: 12000,
      printWidthScaleWhite: 1.3,
      printWidthScaleNonWhite: 0.5,
      allowRadiusHeight: 0.3,
      forceKeyWhiteLayerToUv0: true,
      rollMaxSingleMatMB: 2000,
      rotateAttachmentUseOneSideNozzle: false,
      rotateAttachmentAdaptiveSize: true,
      perChannelEclosionMap: false,
      rotateAttachmentAdaptiveReliefRadius: true,
      rotateAttachmentAdaptiveReliefMinRect: true,
      enableExtraCuring: true,
      minAlphaAreaModeColor: 2,
      minAlphaAreaModeNonColor: 0,
      reliefWhiteFeatherWidth: 0,
      reliefWhiteFeatherMinValue: 0.25,
      goldStampingEdgeReplaceWidth: 0.25,
      isDilateGoldStampingEdge: false,
      isRollNozzleAdaptive: true,
      waveformTypeMap: {
        normal: 0,
        dtg: 1,
        colorHighSpeed: 2,
        uvBigDot: 3,
        dtgBigDot: 4,
        uvColorHighSpeed: 5,
        uvWhiteHighSpeed: 6,
      },
    },
    coverParas: {
      isUV2WhiteMix4Channel: { uvWhiteStabilizeDirection: 0, uvLightPower: 600, yDpiOverride: 360 },
      planeFastLayer: { whiteMixChannel: 'W', yDpiOverride: 1440 },
      rotateAttachment: { isSplit720dpiNonWhite: true, isSplit720dpiWhite: true },
      BigInkWave: { uvWhiteStabilizeDirection: 0 },
    },
    uv: [
      {
        description: ' uv 1 : less than 3 layers or before color or last white ',
        whitePrintPara: {
          precision: { x: 720, y: 1440 },
          printMode,
          eclosion: 100,
          isSplit720dpi: true,
          whiteMixChannel: 'W',
          uvWhiteStabilizeDirection: 2,
          uvLightPower: 500,
        },
      },
      {
        description: 'uv 1 & 2 : more than 2 layers',
        whitePrintPara: {
          precision: { x: 720, y: 720 },
          printMode,
          eclosion: 0,
          isSplit720dpi: false,
          whiteMixChannel: 'WV',
          uvWhiteStabilizeDirection: 2,
          uvLightPower: 500,
        },
      },
      { description: 'sandBlasting', varnishPrintPara: sandBlasting },
      {
        description: 'VR/VY',
        varnishPrintPara: {
          precision: { x: 720, y: 720 },
          printMode,
          isSplit720dpi: false,
          eclosion: 100,
        },
      },
      { description: 'mirrorSurface', varnishPrintPara: mirrorSurface },
      { description: 'goldStamping', varnishPrintPara: mirrorSurface },
      {
        description: ' uv 2 : less than 3 layers or before color or last white ',
        whitePrintPara: {
          precision: { x: 720, y: 720 },
          printMode,
          eclosion: 100,
          isSplit720dpi: true,
          uvWhiteStabilizeDirection: 2,
          uvLightPower: 500,
        },
      },
    ],
    dtg: [
      {
        description: 'dtg 100% ink',
        whitePrintPara: { precision: { x: 720, y: 1440 }, printMode, eclosion: 100, isSplit720dpi: true },
      },
    ],
  },
  waveOffsetConfig: { colorXLeft: rows(0), colorXRight: rows(0.42) },
};
