import { pageState } from './page-state';

const LOG_LEVELS = ['log', 'info', 'warn', 'error', 'debug'] as const;
export type LogLevel = (typeof LOG_LEVELS)[number];

/** Takes every line beside the console, for example the phone's disk log. */
export type LogSink = (level: LogLevel, args: unknown[]) => void;

export type Logger = Record<LogLevel, (...args: unknown[]) => void>;

/** The host writes down what extensions log, too. */
const sinks = pageState('log-sinks', () => new Set<LogSink>());

/** Adds a sink and returns the function that takes it away again. */
export function addLogSink(sink: LogSink): () => void {
  sinks.add(sink);
  return () => sinks.delete(sink);
}

/** A logger whose lines begin with `prefix`; a function is asked at every line. */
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
