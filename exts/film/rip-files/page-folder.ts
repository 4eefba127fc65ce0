import { pageState } from '@/common/page-state';
import { AsyncQueue } from '@/common/queue';

interface Drawer {
  forgetPictures(): void;
}

/** Whose pictures lie in each folder. */
const drawers = () => pageState('film-page-pictures', () => new Map<string, Drawer>());

/**
 * All printers draw the page's design in the same folder. So prints take turns until the new task has copies of its files.
 */
export function inPageFolder<T>(print: () => Promise<T>): Promise<T> {
  return pageState('film-page-prints', () => new AsyncQueue()).pushAsync(print);
}

/** The pictures in the folder are replaced, so the printer that has drawn them must forget them. */
export function claimPageFolder(path: string, drawer: Drawer): void {
  drawers().get(path)?.forgetPictures();
  drawers().set(path, drawer);
  drawer.forgetPictures();
}
