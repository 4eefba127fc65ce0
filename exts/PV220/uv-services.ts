/*
 * Builds the printer's services and holds one instance of each, all around the same printer
 * object. `ServedPrinter` joins what the services ask of that object, so a service that needs
 * further members has to add its type there before the constructor can hand the printer over.
 * Other code reaches a service through the printer, as the task reports do with
 * `ext.services.headTemp`.
 */
import type { AlignPrinter } from './calibration/alignment/align-steps';
import { ScanAlignService } from './calibration/alignment/scan-align';
import { InitCalibrationService } from './calibration/initial/init-calibration';
import { PrintCaliService } from './calibration/print/print-calibration';
import type { PrintCaliPrinter } from './calibration/print/print-charts';
import { CaptureService, type CapturingPrinter } from './capture/capture-service';
import { type CleanedPrinter, CleanService } from './care/clean-service';
import type { GuidedPrinter } from './care/guided-printer';
import { HeadWakeService } from './care/head-wake';
import { InkGuideService } from './care/ink-guide';
import { HeadTempService } from './heat/head-temp-service';
import { NozzleInspectionService } from './inspection/nozzle-inspection';
import { OnboardingService } from './onboarding/onboarding-service';
import { Preview3dService, type PreviewedPrinter } from './preview3d/preview3d-service';

/** The printer as its services see it. */
export type ServedPrinter = AlignPrinter &
  CapturingPrinter &
  PrintCaliPrinter &
  CleanedPrinter &
  GuidedPrinter &
  PreviewedPrinter;

/**
 * The services that look after the printer for as long as its extension lives. They reach each other through the printer.
 */
export class UvServices {
  readonly capture: CaptureService;
  readonly nozzle: NozzleInspectionService;
  readonly clean: CleanService;
  readonly wake: HeadWakeService;
  readonly initCalibration: InitCalibrationService;
  readonly inkGuide: InkGuideService;
  readonly scanAlign: ScanAlignService;
  readonly onboarding: OnboardingService;
  readonly printCali: PrintCaliService;
  readonly preview3d: Preview3dService;
  /**
   * Has to hear of changes to the print: `taskDataUpdateHandler` and `ShownPrint.taskRead` both
   * call its `onTaskUpdated`.
   */
  readonly headTemp: HeadTempService;

  /**
   * While this runs, the printer can't hold the finished object yet. A service may therefore keep
   * `ext` in its own constructor, but should look up other services only later, when it needs
   * them.
   */
  constructor(ext: ServedPrinter) {
    this.capture = new CaptureService(ext);
    this.nozzle = new NozzleInspectionService(ext);
    this.clean = new CleanService(ext);
    this.wake = new HeadWakeService(ext);
    this.initCalibration = new InitCalibrationService(ext);
    this.inkGuide = new InkGuideService(ext);
    this.scanAlign = new ScanAlignService(ext);
    this.onboarding = new OnboardingService(ext);
    this.printCali = new PrintCaliService(ext);
    this.preview3d = new Preview3dService(ext);
    this.headTemp = new HeadTempService(ext);
  }
}
