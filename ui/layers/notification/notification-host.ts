/*
 * Mounts a separate Vue app for the pile and its mask when a notification is opened, and removes
 * it once the manager's list is empty. Opening mounts first and then adds a record. Closing only
 * changes the manager, whose notice triggers the unmount.
 */
import { type App, createApp, h } from 'vue';
import { loadLater } from '../../foundation/load-later';
import {
  type NotificationHandle,
  type NotificationOptions,
  notificationManager,
} from './notification-manager';

export const Notification = loadLater('ovd-notification', () => import('./Notification.vue'));
const NotificationMask = loadLater('ovd-notification-mask', () => import('./NotificationMask.vue'));
const NotificationStackContainer = loadLater(
  'ovd-notification-stack',
  () => import('./NotificationStackContainer.vue'),
);

let host: { app: App; element: HTMLElement } | undefined;

export function mountNotificationHost(container?: string | HTMLElement): void {
  // Does nothing without a window, as on a server. While a host exists, a different `container`
  // has no effect.
  if (typeof window === 'undefined' || host) return;
  const parent = typeof container === 'string' ? document.querySelector(container) : container;
  const element = document.createElement('div');
  element.id = 'ovd-notification-host';
  element.style.display = 'contents';
  // A selector without a match gives null, so the host goes into the body.
  (parent ?? document.body).append(element);
  const app = createApp({ render: () => [h(NotificationStackContainer), h(NotificationMask)] });
  app.mount(element);
  host = { app, element };
}

export function unmountNotificationHost(): void {
  host?.app.unmount();
  host?.element.remove();
  host = undefined;
}

// Adding also triggers this, but the new record is already in the list, so the host stays.
notificationManager.subscribe(() => {
  if (host && notificationManager.getNotifications().length === 0) unmountNotificationHost();
});

/** Shows a card at the top of the page. `close` removes it at once. */
export function openNotification(options: NotificationOptions): NotificationHandle {
  mountNotificationHost();
  return notificationManager.add(options);
}

export function closeAllNotifications(): void {
  notificationManager.destroyAll();
}
