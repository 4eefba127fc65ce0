export const PAGE_STACK = {
  componentName: 'PageStackView',
  keyName: 'stack-key',
  pushName: 'push',
  goName: 'go',
  replaceName: 'replace',
  backName: 'back',
  forwardName: 'forward',
} as const;

/** The param of a route that tells whether it leads 'back' to an open page or 'forward' to a new one. */
export const directionParam = (keyName: string = PAGE_STACK.keyName): string => `${keyName}-dir`;

export type NavigationAction = 'push' | 'go' | 'replace' | 'back' | 'forward';

/** The last navigation. `pageMode` is used once, by the next render of the stack view. */
export const NavigationRecord: { action: NavigationAction; pageMode: string } = {
  action: PAGE_STACK.pushName,
  pageMode: '',
};

export interface PageStackEntry {
  key: string;
  path: string;
}

export type PagePopCallback = (key: string) => void;

/** The pages that the user has opened, bottom first. */
export class PageStack {
  private static instance: PageStack | undefined;

  static getInstance(): PageStack {
    PageStack.instance ??= new PageStack();
    return PageStack.instance;
  }

  readonly stack: PageStackEntry[] = [];
  readonly callbackPopSet = new Set<PagePopCallback>();

  has(key: string): boolean {
    return this.getIndexByKey(key) >= 0;
  }

  getIndexByKey(key: string): number {
    return this.stack.findIndex((entry) => entry.key === key);
  }

  getStackByPath(path: string): PageStackEntry | undefined {
    return this.stack.find((entry) => entry.path === path);
  }

  pushPage(key: string, path: string): void {
    this.stack.push({ key, path });
  }

  /** Removes all entries above `index`, the lowest first. */
  popPage(index: number): void {
    while (this.stack.length > index + 1) {
      const { key } = this.stack[index + 1]!;
      for (const callback of this.callbackPopSet) callback(key);
      this.stack.splice(index + 1, 1);
    }
  }

  popTopPage(): void {
    if (this.stack.length > 0) this.popPage(this.stack.length - 2);
  }

  popAllPages(): void {
    this.popPage(-1);
  }

  addPopCallback(callback: PagePopCallback): void {
    this.callbackPopSet.add(callback);
  }
}
