/** The files of a job, relative to the app data folder; the two manifests lie in `originalDataPath`. */
export const GcodeFileLayout = {
  /** Element files, side files and manifests: the input folder of every program. */
  originalDataPath: 'task/originalData/',
  manifest: 'manifest.json',
  borderManifest: 'borderManifest.json',
  gcodePath: 'task/gcode.txt',
  borderPath: 'task/border.txt',
  previewPath: 'task/preview.png',
  knifePreviewPath: 'task/knife_preview.txt',
  canvasDataPath: 'task/canvasData/',
  canvasDataFile: 'canvasData.json',

  // Measured surfaces of curved jobs.
  surfacePath: 'curve/surface.txt',
  cylSurfJsonPath: 'cyl_curve/cyl_surf_json.txt',
  cylJsonPath: 'cyl_curve/cyl_json.txt',
  cylMeasureJsonPath: 'cyl_curve/measure.txt',
  cylTopViewPath: 'cyl_curve/top_view.svg',
  cylUnfoldedViewPath: 'cyl_curve/unfolded_view.svg',
  cylBorderViewPath: 'cyl_curve/border_view.svg',
} as const;
