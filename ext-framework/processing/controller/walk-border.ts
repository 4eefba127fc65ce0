import type { Logger } from '@/common/log';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import { isFramingState } from '../../core/util/processing-state';
import { raceTimeout } from '../../core/util/race-timeout';
import { taskFilesOf } from './job-files';
import { whileConnected } from './machine-requests';
import type { ProcessingExt } from './processing-ext';

const STOP_TIMEOUT_MS = 3000;
/** The file service takes a longer text for the program itself. */
const MAX_PATH_LENGTH = 100;

/** Framing: the machine traces the outline of the job before it burns. */
export class WalkBorderAbility {
  private readonly logger: Logger;
  /** How often framing was stopped: a start that was prepared before the last stop does not count. */
  private stops = 0;

  constructor(private readonly ext: ProcessingExt) {
    this.logger = ext.createLogger('[walkBorder]');
  }

  async walkBorder(taskId?: string, isGenerateOnly = false): Promise<void> {
    const { ext, stops } = this;
    if (ext.md?.blockWalkBorder()) return;
    if (isFramingState(ext)) await ext.stopWalkBorder();
    if (!ext.dataParser) return;
    const program = await prepareExclusively(async () => {
      await ext.gcodeBuilder.walkBorderGcode();
      return isGenerateOnly ? undefined : this.readProgram(taskFilesOf(ext, taskId).border);
    });
    if (program) await this.frame(() => ext.startWalkBorder(program), stops);
  }

  /** Takes the program or its path. */
  async startWalkBorder(source: string): Promise<void> {
    const { ext, stops } = this;
    const program = await this.readProgram(source);
    await this.frame(() => ext.startWalkBorder(program), stops);
  }

  /** Frames the job as it is now, without a stop in between. */
  async replaceWalkBorder(taskId?: string): Promise<void> {
    const { ext, stops } = this;
    if (!ext.dataParser) return;
    const program = await prepareExclusively(async () => {
      await ext.gcodeBuilder.walkBorderGcode();
      return this.readProgram(taskFilesOf(ext, taskId).border);
    });
    await this.frame(() => ext.replaceWalkBorder(program), stops);
  }

  /** What is still being prepared does not start any more. */
  withdraw(): void {
    this.stops++;
    this.ext.emit('ORDERS_WITHDRAWN', 'frame');
  }

  /** The dialog closes once the machine has stopped, also when that takes longer than the call waits. */
  async stopWalkBorder(): Promise<void> {
    this.withdraw();
    try {
      await raceTimeout(this.stopAndClose(), STOP_TIMEOUT_MS);
    } catch (error) {
      this.logger.error('stopWalkBorder', error);
      throw error;
    }
  }

  private async stopAndClose(): Promise<void> {
    const { ext } = this;
    await ext.stopWalkBorder();
    if (ext.id !== 'FennowMax') ext.changeWalkBorderModal?.(false);
  }

  private async frame(start: () => Promise<unknown>, stops: number): Promise<void> {
    const { ext } = this;
    const cancelled = new Error('canceled');
    if (this.stops !== stops) throw cancelled;
    await whileConnected(ext, 'disConnect', start);
    if (this.stops === stops) return;
    // The stop may have reached the machine before the program did.
    await ext.stopWalkBorder();
    throw cancelled;
  }

  /** A frame that could not be built leaves no file: nothing else may be framed in its place. */
  private async readProgram(source: string): Promise<string> {
    const { fileHelper } = this.ext;
    const isMissing = source.length <= MAX_PATH_LENGTH && !(await fileHelper.exists(source));
    if (isMissing) throw new Error(`There is no framing program: ${source}`);
    const program = await fileHelper.readGcode(source);
    this.logger.log('walk border', source.slice(0, MAX_PATH_LENGTH), program.slice(0, MAX_PATH_LENGTH));
    return program;
  }
}
