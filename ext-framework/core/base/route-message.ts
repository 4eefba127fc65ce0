/*
 * Ties a message to named routes. A call to show displays it only while the current route is an
 * allowed one. It then replaces the previous watch with one that destroys the message by its key
 * once the route is no longer allowed.
 */
import { type WatchStopHandle, watch } from 'vue';
import type { Router } from 'vue-router';
import type { ExtMessageOptions, ShownMessage } from './ext-ui';

interface MessageSurface {
  showMessage(message: ExtMessageOptions): ShownMessage;
  destroyMessage(key: string): void;
}

const DEFAULT_ROUTES = ['editor'];

/** Shows messages that belong to certain pages, and removes them when the user leaves these pages. */
export class RouteMessages {
  private stopWatching?: WatchStopHandle;

  constructor(
    private readonly surface: MessageSurface,
    private readonly router: () => Router,
  ) {}

  show(message: ExtMessageOptions, routeNames = DEFAULT_ROUTES): ShownMessage | undefined {
    const { currentRoute } = this.router();
    if (!currentRoute?.value) {
      console.error('Current route does not exist.');
      return undefined;
    }
    if (!currentRoute.value.name) {
      console.error('Route name is missing or invalid.');
      return undefined;
    }
    const isAllowed = () => routeNames.includes(String(currentRoute.value.name));
    const shown = isAllowed() ? this.surface.showMessage(message) : undefined;
    this.stop();
    // The callback also runs at once: on another page nothing is shown, and an earlier message
    // with the same key is removed.
    this.stopWatching = watch(
      currentRoute,
      () => {
        if (!isAllowed()) this.surface.destroyMessage(message.key);
      },
      { immediate: true },
    );
    return shown;
  }

  /**
   * Ends only the watch. A message on display stays.
   */
  stop(): void {
    this.stopWatching?.();
  }
}
