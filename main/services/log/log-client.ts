import { toRaw } from 'vue';
import { addLogSink, type LogLevel } from '@/common/log';
import { maskedJson } from '@/common/masked-json';
import type { MiddleCenter } from '../../bridge/hub';
import { createLogger } from '../../bridge/logger';
import { fileHelper } from '../file-helper';
import { call, nativeClient } from '../native-client';
import { DiskLogger } from './disk-logger';
import { EventLogger } from './event-logger';

const logger = createLogger('[LogClient]');

const calls = {
  /** Packs all logs into one file and returns its path, or the empty text if that fails. */
  compressLog: call<() => string>(30_000, {
    onFailure(error) {
      logger.error('compress log error ======>', error);
      return '';
    },
  }),
};

function loggable(value: unknown): unknown {
  // As JSON, errors and bytes would contain nothing useful.
  if (value instanceof Error) return String(value);
  if (ArrayBuffer.isView(value)) return `<${value.byteLength} bytes>`;
  // Logging a reactive record must not make the caller depend on all of its fields.
  return toRaw(value);
}

/**
 * The log that is stored on the phone and sent with a feedback report. Between `start` and `stop` it records the lines of
 * all tagged loggers, and what the user taps and changes.
 */
export class LogClient extends nativeClient('xlog', calls) {
  readonly diskLogger: DiskLogger;
  readonly eventLogger = EventLogger.getInstance();
  writeAble = false;
  scope = 'vyx-www';

  constructor(hub?: MiddleCenter, diskLogger = new DiskLogger()) {
    super(hub);
    this.diskLogger = diskLogger;
    addLogSink((level, line) => {
      if (level !== 'debug') this.emit(level, ...line);
    });
  }

  start(scope: string): void {
    this.scope = scope;
    this.writeAble = true;
    void this.diskLogger.start(scope);
    this.eventLogger.start();
  }

  async stop(): Promise<void> {
    this.eventLogger.stop();
    this.emit('info', 'stop');
    this.writeAble = false;
    await this.flush();
  }

  emit(level: LogLevel, ...values: unknown[]): void {
    if (this.writeAble) this.diskLogger.stashLogEntry(level, this.scope, maskedJson(values.map(loggable)));
  }

  flush(): Promise<void> {
    return this.diskLogger.flush();
  }

  async share(): Promise<unknown> {
    await this.flush();
    return fileHelper.shareFile(this.getDiskLoggerFilePath());
  }

  getDiskLoggerFilePath(): string {
    return this.diskLogger.filePath;
  }

  setScope(scope: string): void {
    this.scope = scope;
  }
}
