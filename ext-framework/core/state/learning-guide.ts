const PERIOD_MS = 3 * 24 * 60 * 60 * 1000;

type Storage = Pick<globalThis.Storage, 'getItem' | 'setItem'>;

/** The user has finished the learning guide, or has seen it within the last three days. */
export function isLearningGuideRecent(storage: Storage = localStorage, now = Date.now()): boolean {
  if (storage.getItem('learningStatus') === 'true') return true;
  const lastWatchTime = Number(storage.getItem('lastWatchTime'));
  return Boolean(lastWatchTime) && lastWatchTime + PERIOD_MS >= now;
}

export function rememberLearningGuide(storage: Storage = localStorage, now = Date.now()): void {
  storage.setItem('lastWatchTime', String(now));
}
