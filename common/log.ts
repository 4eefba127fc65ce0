import { pageState } from './page-state';

const LOG_LEVELS = ['log', 'info', 'warn', 'error', 'debug'] as const;
export type LogLevel = (typeof LOG_LEVELS)[number];

/** Receives every log line in addition to the console, such as the phone's log file. */
export type LogSink = (level: LogLevel, args: unknown[]) => void;

export type Logger = Record<LogLevel, (...args: unknown[]) => void>;

/** Shared with the extensions, so that the host also writes their log lines. */
const sinks = pageState('log-sinks', () => new Set<LogSink>());

/** Adds a sink and returns a function that removes it. */
export function addLogSink(sink: LogSink): () => void {
  sinks.add(sink);
  return () => sinks.delete(sink);
}

/** A logger whose lines begin with `prefix`. If that is a function, it is called for every line. */
export function createTaggedLogger(prefix: string | (() => string)): Logger {
  const at =
    (level: LogLevel) =>
    (...args: unknown[]) => {
      const line = [typeof prefix === 'function' ? prefix() : prefix, ...args];
      console[level](...line);
      for (const sink of sinks) sink(level, line);
    };
  return { log: at('log'), info: at('info'), warn: at('warn'), error: at('error'), debug: at('debug') };
}
