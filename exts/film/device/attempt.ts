import type { FilmPrinter } from '../film-printer';

/** Answers whether the printer has taken the order. */
export async function attempt(
  ext: Pick<FilmPrinter, 'logError'>,
  name: string,
  order: () => Promise<unknown>,
): Promise<boolean> {
  try {
    await order();
    return true;
  } catch (error) {
    ext.logError(name, error);
    return false;
  }
}
