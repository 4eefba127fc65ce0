import { formatTime } from '@/common/local-time';
import type { LogLevel } from '@/common/log';
import { IntervalTimer } from '@/common/timing';
import { getWriteBase, postToLocalServer, type SaveAnswer } from '../file/local-server-files';

interface LogEntry {
  time: Date;
  level: LogLevel;
  scope: string;
  content: string;
  /** How often the same line came in a row. It is written once. */
  repeatCount: number;
}

interface LogFile {
  path: string;
  /** The name by which the phone knows the page's log. */
  key: string;
  /** Bytes. */
  maxSize: number;
}

type PostLines = (file: LogFile, lines: string) => Promise<SaveAnswer>;

const SAVE_INTERVAL_MS = 100_000;
const MAX_QUEUE_LENGTH = 20;
/** How many of the latest lines are kept if the phone doesn't accept them. The page may stay open for days. */
const MAX_UNWRITTEN = 1000;
const MAX_CONTENT = 512;
const MAX_FILE_SIZE = 10 * 1024 * 1024;
const DISK_FILE_KEY = 'web-log';

const postToPhone: PostLines = ({ path, key, maxSize }, lines) =>
  postToLocalServer(getWriteBase(), { type: 'writeLog', path, key, maxSize, reWrite: false }, lines);

function toLine({ time, level, scope, content, repeatCount }: LogEntry): string {
  const mark = repeatCount > 1 ? `+${repeatCount}` : '';
  return `[${formatTime(time, 'YYYY-MM-DD HH:mm:ss.SSS')}][${level}][${scope}]: ${content} ${mark}`;
}

/** Writes the page's log lines in batches to the phone, one file a day. */
export class DiskLogger {
  /** The path of today's file on the phone; empty before the first write. */
  filePath = '';
  private readonly queue: LogEntry[] = [];
  /** How many entries, beginning with the oldest, are being written now. */
  private writing = 0;
  private savePromise: Promise<void> | undefined;
  /**
   * The phone has refused the last write, for example because it is full. The next attempt is made after the interval, not
   * with every line.
   */
  private isRefused = false;

  constructor(private readonly post: PostLines = postToPhone) {
    new IntervalTimer(SAVE_INTERVAL_MS, () => void this.save()).start();
  }

  /** Marks the start of the page in the log. */
  async start(scope: string): Promise<void> {
    const content = '-----restart-----';
    await this.write(`\n${toLine({ time: new Date(), level: 'info', scope, content, repeatCount: 1 })}\n`);
  }

  stashLogEntry(level: LogLevel, scope: string, text: string): void {
    const content = text.length >= MAX_CONTENT ? `${text.slice(0, MAX_CONTENT)}...` : text;
    const last = this.queue.length > this.writing ? this.queue.at(-1) : undefined;
    if (last?.content === content) {
      last.repeatCount++;
      return;
    }
    this.queue.push({ time: new Date(), level, scope, content, repeatCount: 1 });
    if (this.queue.length >= MAX_QUEUE_LENGTH && !this.isRefused) void this.save();
  }

  /** Resolves when all queued lines have been written, or could not be written. */
  async flush(): Promise<void> {
    await this.savePromise;
    await this.save();
  }

  private save(): Promise<void> | undefined {
    if (this.queue.length > 0) {
      this.savePromise ??= this.writeQueue().finally(() => {
        this.savePromise = undefined;
      });
    }
    return this.savePromise;
  }

  private async writeQueue(): Promise<void> {
    this.writing = this.queue.length;
    const isWritten = await this.write(`${this.queue.map(toLine).join('\n')}\n`);
    this.isRefused = !isWritten;
    this.queue.splice(0, isWritten ? this.writing : this.queue.length - MAX_UNWRITTEN);
    this.writing = 0;
  }

  private async write(lines: string): Promise<boolean> {
    const path = `dm_log/${formatTime(new Date(), 'YYYY-MM-DD')}-web.log`;
    try {
      const { result, filePath } = await this.post(
        { path, key: DISK_FILE_KEY, maxSize: MAX_FILE_SIZE },
        lines,
      );
      if (result === false) throw new Error(`${path} was not written`);
      this.filePath = filePath || this.filePath;
      return true;
    } catch (error) {
      // Not logged with a logger, as its lines would end up in this queue.
      console.error('保存日志失败:', error);
      return false;
    }
  }
}
