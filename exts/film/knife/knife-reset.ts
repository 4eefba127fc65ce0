import { extAppContextHolder } from '@/ext-framework/core/base/ui-app-context';
import { mountToBody } from '@/ext-framework/widgets/mount-to-body';
import type { FilmPrinter } from '../film-printer';
import KnifeDialog from './KnifeDialog.vue';

/** How far the knife is on its way back. */
export type KnifeReset = 'cutting' | 'done';

/** Warns the user to keep his hands out until the printer reports that the knife is back. */
export function showKnifeReset(ext: FilmPrinter, step: KnifeReset): void {
  const isOpen = ext.reactiveData.knifeReset !== undefined;
  ext.updateReactiveData('knifeReset', step);
  if (!isOpen) mountToBody(extAppContextHolder.appContext, KnifeDialog, { ext });
}

/** For a lost connection: the printer can't report the end then. */
export function hideKnifeReset(ext: FilmPrinter): void {
  ext.updateReactiveData('knifeReset', undefined);
}
