import { pageState } from '@/common/page-state';
import { AsyncQueue } from '@/common/queue';

interface Drawer {
  forgetPictures(): void;
}

/** By folder: whose pictures lie there. */
const drawers = () => pageState('film-page-pictures', () => new Map<string, Drawer>());

/** What a page draws lies in one folder for all printers, until the task that is made of it has files of its own. */
export function inPageFolder<T>(print: () => Promise<T>): Promise<T> {
  return pageState('film-page-prints', () => new AsyncQueue()).pushAsync(print);
}

/** The pictures of before are replaced: no other printer may take these for its own. */
export function claimPageFolder(path: string, drawer: Drawer): void {
  drawers().get(path)?.forgetPictures();
  drawers().set(path, drawer);
  drawer.forgetPictures();
}
