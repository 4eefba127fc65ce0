import type { Logger } from '@/common/log';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import { isFramingState } from '../../core/job/processing-state';
import { whileAnswered } from '../delivery/answer-watch';
import { taskFilesOf } from './job-files';
import { partOf, whileConnected } from './machine-requests';
import type { ProcessingExt } from './processing-ext';

/** The file service takes longer texts for the program itself. */
const MAX_PATH_LENGTH = 100;

/** Framing: the machine traces the outline of the job before it burns. */
export class WalkBorderAbility {
  private readonly logger: Logger;

  constructor(private readonly ext: ProcessingExt) {
    this.logger = ext.createLogger('[walkBorder]');
  }

  async walkBorder(taskId?: string, isGenerateOnly = false): Promise<void> {
    const { ext } = this;
    if (ext.md?.blockWalkBorder?.()) return;
    const frame = partOf(ext, 'frame');
    const ordered = ext.orders.begin('frame');
    if (isFramingState(ext)) await frame.makeRoom();
    if (!ext.dataParser) return;
    const program = await prepareExclusively(async () => {
      await ext.gcodeBuilder.walkBorderGcode();
      return isGenerateOnly ? undefined : this.readProgram(taskFilesOf(ext, taskId).border);
    });
    if (program) await this.frame(ordered, () => frame.start(program));
  }

  /** Takes the program or its path. */
  async startWalkBorder(source: string): Promise<void> {
    const { ext } = this;
    const frame = partOf(ext, 'frame');
    const ordered = ext.orders.begin('frame');
    const program = await this.readProgram(source);
    await this.frame(ordered, () => frame.start(program));
  }

  /** Frames the job as it is now, without stopping the running frame first. */
  async replaceWalkBorder(taskId?: string): Promise<void> {
    const { ext } = this;
    const frame = partOf(ext, 'frame');
    const ordered = ext.orders.beginChange('frame');
    if (!ext.dataParser) return;
    const program = await prepareExclusively(async () => {
      await ext.gcodeBuilder.walkBorderGcode();
      return this.readProgram(taskFilesOf(ext, taskId).border);
    });
    await this.frame(ordered, () => frame.replace(program));
  }

  /** The dialog closes when the machine has stopped, even if the caller no longer waits for that. */
  async stopWalkBorder(): Promise<void> {
    try {
      await whileAnswered(this.ext, () => this.stopAndClose());
    } catch (error) {
      this.logger.error('stopWalkBorder', error);
      throw error;
    }
  }

  private async stopAndClose(): Promise<void> {
    const { ext } = this;
    await partOf(ext, 'frame').end();
    if (!ext.config.keepsFrameDialog) ext.changeWalkBorderModal?.(false);
  }

  private async frame(ordered: AbortSignal, start: () => Promise<unknown>): Promise<void> {
    const { ext } = this;
    ordered.throwIfAborted();
    await whileConnected(ext, 'disConnect', start);
    if (!ordered.aborted) return;
    // The stop may have reached the machine before the program did.
    await partOf(ext, 'frame').end();
    throw ordered.reason;
  }

  /** If a frame could not be built, its file is missing. Nothing else may be framed instead. */
  private async readProgram(source: string): Promise<string> {
    const { fileHelper } = this.ext;
    const isMissing = source.length <= MAX_PATH_LENGTH && !(await fileHelper.exists(source));
    const program = isMissing ? '' : await fileHelper.readGcode(source);
    if (!program.trim()) throw new Error(`There is no framing program: ${source}`);
    this.logger.log('walk border', source.slice(0, MAX_PATH_LENGTH), program.slice(0, MAX_PATH_LENGTH));
    return program;
  }
}
