import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Notice } from './service';

const MESSAGES = fileURLToPath(new URL('../../exts/PV220/messages/en', import.meta.url));

/** The native app also has the printer's texts. */
export const guideTexts = (): Record<string, string> =>
  Object.assign(
    {},
    ...readdirSync(MESSAGES).map((name) => JSON.parse(readFileSync(join(MESSAGES, name), 'utf8'))),
  );

interface PageNotice {
  name?: string;
  payload?: unknown;
}

/** The page's messages about the set-up since the given time. */
export const guidePushes = (notices: readonly Notice[], after: number) =>
  notices
    .filter(({ time }) => time > after)
    .map(({ value, time }) => ({ ...(value as PageNotice | undefined), time }))
    .filter(({ name = '' }) => /^(inkGuide|initCali|scanAlign|printCali|onboarding)/.test(name));
