/*
 * Simulates the printing of a calibration chart on request. The start call checks the printer's
 * state, draws the picture from the stored print file and sets a timer; its answer does not wait
 * for the chart. The timer and interrupt both finish through end, which frees the printer for the
 * next chart and reports the result.
 */
import { readFile } from 'node:fs/promises';
import { unzipSync } from 'fflate';
import { CALIBRATION_PRINT_FILE } from '@/exts/PV220/model/open-constants';
import type { Machine } from '../machine';
import { command, type MachineCalls, MachineRefusal } from '../request';
import { drawPrint, readPrintOrder } from './print-picture';

const PRINTS = 1;
const FAILED = 1;

interface Reports {
  tell(path: string, info: object): void;
  assertReady(): void;
  isCalibrating(): boolean;
}

/** Prints the charts with which the printer is calibrated, outside of its queue. */
export class CalibrationPrinter {
  /** The last chart, as it lies on the plate. */
  film?: { id: string; picture: string; share: number };
  /**
   * Set exactly while a chart is printing, so it also serves as the sign that the printer is
   * occupied.
   */
  private running?: NodeJS.Timeout;
  /**
   * Gives charts distinct ids, calibration1, calibration2 and so on.
   */
  private count = 0;

  constructor(
    private readonly machine: Machine,
    private readonly reports: Reports,
  ) {}

  readonly calls: MachineCalls = {
    'POST /project/calibration/start-print': command(async () => {
      this.reports.assertReady();
      if (!this.reports.isCalibrating()) throw new MachineRefusal(409, 'the printer is not being calibrated');
      if (this.running) throw new MachineRefusal(503, 'the printer is printing');
      const { files, times } = this.machine;
      const archive = unzipSync(await readFile(files.path(PRINTS, CALIBRATION_PRINT_FILE)));
      const picture = drawPrint(archive, readPrintOrder(archive) ?? {});
      // A chart takes a tenth of a job, 6000 ms for a job of 60,000. If no picture could be drawn,
      // the former film stays and the result is still 0.
      this.running = setTimeout(() => {
        if (picture) this.film = { id: `calibration${++this.count}`, picture, share: 1 };
        this.end({ code: 0 });
      }, times.job / 10);
      return {};
    }),
  };

  private end(info: object): void {
    // After an interruption this keeps the timer from laying down a film and reporting a second
    // result.
    clearTimeout(this.running);
    this.running = undefined;
    this.reports.tell('project/calibration/print/result', { info });
  }

  /** Ends the chart because the lid was opened or the calibration cancelled. */
  interrupt(): void {
    // Without a running chart nothing is reported. An interrupted one leaves the former film in
    // place.
    if (this.running) this.end({ code: FAILED, msg: 'interrupted' });
  }
}
