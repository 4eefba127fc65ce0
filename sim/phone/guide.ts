import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Notice } from './service';

const MESSAGES = fileURLToPath(new URL('../../exts/PV220/messages/en', import.meta.url));

/** The native app has the printer's texts, too. */
export const guideTexts = (): Record<string, string> =>
  Object.assign(
    {},
    ...readdirSync(MESSAGES).map((name) => JSON.parse(readFileSync(join(MESSAGES, name), 'utf8'))),
  );

interface PageNotice {
  name?: string;
  payload?: unknown;
}

/** What the page has told of the set-up since that time. */
export const guidePushes = (notices: readonly Notice[], after: number) =>
  notices
    .filter(({ time }) => time > after)
    .map(({ value, time }) => ({ ...(value as PageNotice | undefined), time }))
    .filter(({ name = '' }) => /^(inkGuide|initCali|scanAlign|printCali|onboarding)/.test(name));
