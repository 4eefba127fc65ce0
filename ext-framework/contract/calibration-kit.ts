/** Where a mark is looked for on the photo of the bed, in pixels. */
export interface MarkSearch {
  filename: string;
  mark_w: number;
  mark_h: number;
  roi_mn_x: number;
  roi_mx_x: number;
  roi_mn_y: number;
  roi_mx_y: number;
}

export interface MarkAnswer {
  code: number;
  /** `x` and `y` of its middle as JSON, negative when there is none. */
  data?: { detectResultJson?: string };
}

/** What the native algorithm kit does for the calibrations of the lasers. */
export interface CalibrationKit {
  LR340DetectMarkSync(search: MarkSearch): Promise<MarkAnswer | undefined>;
  LR390DetectMarkSync(search: MarkSearch): Promise<MarkAnswer | undefined>;
  /** Finds the holes of the bed and writes how the photo is to be bent, with a picture to judge it by. */
  smartCardConsistencyGenerateConsistencyJsonSync(files: {
    correctedImageUrl: string;
    modelUrl: string;
    consistencyUrl: string;
    previewUrl: string;
  }): Promise<{ code?: number; message?: string; data?: unknown } | undefined>;
  /** Some kits lack it. */
  genBorderGCode?(job: { inputDir: string; outputFile: string; manifestName: string }): Promise<unknown>;
}
