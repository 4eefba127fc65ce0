/** Paths of photos and calibration files; those of `measurePath` and its like start at the app data folder. */
export interface MeasurePaths {
  measurePath: string;
  localIrTxtPath: string;
}

/** `measure_z` is the measured height in millimetres. */
export interface KitMeasure {
  code: number;
  data?: { measure_z?: number };
}

/** What the native algorithm kit does with pictures of a laser's bed. */
export interface CameraKit {
  /** Corrects the photo for the canvas, so that the bed is seen straight from above. The paths are absolute. */
  smartCardRecognitionCorrectImageSync(files: {
    imageUrl: string;
    calibUrl: string;
    correctedImageUrl: string;
  }): Promise<{ code?: number } | undefined>;
  /** The same for a machine whose camera has been calibrated at several heights. */
  smartCardConsistencyGenerateCorrectConsistentImageSync(files: {
    imageUrl: string;
    calibUrl: string;
    correctedImageUrl: string;
    consistencyUrl: string;
  }): Promise<{ code?: number } | undefined>;
  ResizeRoteImgSync(options: {
    imgPath: string;
    dstPath: string;
    angle: number;
    dstW: number;
    dstH: number;
  }): Promise<{ code?: number } | undefined>;

  // Measures the height of the material. The coarse measurements drive the machine at the address by themselves.
  lr320CoincideMeasure(options: { urlIp: string }): Promise<unknown>;
  lr340AutoFocusSync(options: { urlIp: string }): Promise<unknown>;
  lr360AutoFocusSync(options: { urlIp: string }): Promise<unknown>;
  lr320Measure(options: {
    measurePath: string;
    irJsonPata: string;
    floatGX: number;
    floatGY: number;
  }): Promise<KitMeasure>;
  lr340MeasureLOCALSync(paths: MeasurePaths): Promise<KitMeasure>;
  lr360MeasureLOCALSync(paths: MeasurePaths): Promise<KitMeasure>;
}
