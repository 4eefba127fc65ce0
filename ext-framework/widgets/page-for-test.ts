/*
 * Gives widget tests a mounted empty page, the kit's app context and a replaced translator, along
 * with short helpers to query the document. The context and the translator are shared by the whole
 * module graph, so the returned function has to run after each test.
 */
import { closeToast } from '@ovd/ui';
import { kitContext } from '@/ui/foundation/installable';
import { mountForTest } from '@/ui/mount-for-test';
import { extAppContextHolder } from '../core/base/ui-app-context';
import { translator } from './translate';

/** Prepares a page of the host with these texts, for tests. Returns a function that removes it. */
export function preparePage(texts: Record<string, string> = {}): () => void {
  const page = mountForTest({ render: () => null });
  extAppContextHolder.setAppContext(kitContext() ?? undefined);
  const former = translator.translate;
  // A key without a text stands for itself. With the text "{n} left" and n = 3 the result is "3
  // left".
  translator.translate = (key, args = {}) =>
    (texts[key] ?? key).replace(/\{(\w+)\}/g, (_, name) => String(args[name]));
  return () => {
    closeToast();
    translator.translate = former;
    extAppContextHolder.setAppContext(undefined);
    page.unmount();
  };
}

export const find = <E extends HTMLElement = HTMLElement>(selector: string) =>
  document.querySelector<E>(selector)!;
export const findAll = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
export const texts = (selector: string) => findAll(selector).map(({ textContent }) => textContent.trim());
