import { ref } from 'vue';
import { isBusinessError } from '@/common/business-error';
import { createTaggedLogger } from '@/common/log';
import { dump } from './dump';

export const clockText = (time = new Date()) => time.toLocaleTimeString('zh-CN', { hour12: false });

/** The text of a refusal begins with its code. */
export function errorText(error: unknown): string {
  const text = String((error as { message?: unknown } | undefined)?.message || error);
  return isBusinessError(error) ? `${error.code} ${text}` : text;
}

/** A log of the calls of a debug page and their results. With a tag they are also written to the console. */
export function useCallLog(tag?: string) {
  const lines = ref<string[]>([]);
  const logger = tag ? createTaggedLogger(tag) : undefined;
  const log = (text: string) => {
    const line = `[${clockText()}] ${text}`;
    lines.value.push(line);
    logger?.log(line);
  };
  return {
    lines,
    log,
    logResult: (result: unknown) => log(`结果:\n${result === undefined ? '(无返回值)' : dump(result)}`),
    logFailure: (error: unknown) => log(`异常: ${errorText(error)}`),
    clear: () => {
      lines.value = [];
    },
  };
}
