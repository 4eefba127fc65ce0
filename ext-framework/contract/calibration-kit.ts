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
  /** The middle of the mark, `x` and `y` as JSON. Negative without a mark. */
  data?: { detectResultJson?: string };
}

/** What the native algorithm kit does for the calibrations of the lasers. */
export interface CalibrationKit {
  LR340DetectMarkSync(search: MarkSearch): Promise<MarkAnswer | undefined>;
  LR390DetectMarkSync(search: MarkSearch): Promise<MarkAnswer | undefined>;
  /** Finds the holes of the bed. Writes how the photo has to be corrected, and a picture to check the result. */
  smartCardConsistencyGenerateConsistencyJsonSync(files: {
    correctedImageUrl: string;
    modelUrl: string;
    consistencyUrl: string;
    previewUrl: string;
  }): Promise<{ code?: number; message?: string; data?: unknown } | undefined>;
  /** Some kits lack it. */
  genBorderGCode?(job: { inputDir: string; outputFile: string; manifestName: string }): Promise<unknown>;
}
